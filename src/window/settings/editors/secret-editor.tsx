import { Check } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from '#core/language/index.ts'
import { settingsService } from '#core/settings/index.ts'
import { Button, TextField } from '#core/ui/index.ts'
import { STORED_SECRET_PLACEHOLDER, type SettingKey } from '#shared/settings/index.ts'
import type { EditorProps } from './setting-editor.tsx'
import { useWorkingValue } from './use-working-value.ts'

const tickMs = 2000

/** A stored key never comes back to the page: its field is filled with a stand-in, and empties to take a new one. */
export function SecretEditor({ setting, label, value, onChange }: EditorProps<string>) {
  const { t } = useTranslation('settings')
  const [working, setWorking] = useWorkingValue(value)
  const [result, setResult] = useState<'saved' | 'lost' | null>(null)
  const lastSave = useRef(0)
  const isRemoval = !working && value !== ''
  useEffect(() => {
    if (result !== 'saved') return
    const timer = setTimeout(setResult, tickMs, null)
    return () => clearTimeout(timer)
  }, [result])

  async function save() {
    const own = ++lastSave.current
    setResult(null)
    onChange(working)
    if (!working) return
    // Without a keystore the main process keeps no key, and says so only when it is asked for what it holds.
    const stored = await settingsService.isSecretStored(setting.key as SettingKey).catch(() => false)
    if (own === lastSave.current) setResult(stored ? 'saved' : 'lost')
  }
  return (
    // Nothing was typed: the stored key shows again.
    <div
      className="secret"
      onBlur={({ currentTarget, relatedTarget }) =>
        isRemoval && !currentTarget.contains(relatedTarget) && setWorking(value)
      }
    >
      <TextField
        type="password"
        label={label}
        placeholder={setting.placeholder}
        value={working}
        onChange={setWorking}
        onFocus={() => working === STORED_SECRET_PLACEHOLDER && setWorking('')}
        onKeyDown={(event) => event.key === 'Enter' && !event.nativeEvent.isComposing && !isRemoval && void save()}
      />
      <Button icon={result === 'saved' && !isRemoval ? Check : undefined} onClick={() => void save()}>
        {isRemoval ? t('removeKey', 'Remove') : result === 'saved' ? t('saved', 'Saved') : t('save', 'Save')}
      </Button>
      {result === 'lost' && (
        <p className="hint wrong" role="alert">
          {t('secretNotStored', 'The key was not stored: the system keyring is missing or locked.')}
        </p>
      )}
    </div>
  )
}
