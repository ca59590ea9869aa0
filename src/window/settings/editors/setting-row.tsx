import { RotateCcw } from 'lucide-react'
import { useTranslation } from '#core/language/index.ts'
import { Badge, IconButton } from '#core/ui/index.ts'
import type { SettingDefinition } from '#shared/settings/index.ts'
import { settingDescription, settingTitle } from '../setting-texts.ts'
import { SemanticSearchStatus } from './semantic-search-status.tsx'
import { SettingEditor, type SettingValue } from './setting-editor.tsx'
import './setting-row.css'

export interface SettingRowProps {
  setting: SettingDefinition
  value: SettingValue
  isModified: boolean
  onChange(value: SettingValue): void
  onReset(): void
  isFirst: boolean
  isLast: boolean
}

/** Editors that need the whole width, under the text. */
const wide = new Set([
  'appearance.appTheme',
  'voice.whisperModelTier',
  'editor.localSuggestionsEnabled',
  'advanced.mcpServerEnabled',
])

/** Shows a setting with its description and its editor. The parent component decides what a change does. */
export function SettingRow({ setting, value, isModified, onChange, onReset, isFirst, isLast }: SettingRowProps) {
  const { t } = useTranslation('settings')
  const title = settingTitle(t, setting)
  return (
    <div
      className={`setting-row near-here ${wide.has(setting.key) ? 'wide' : ''} ${isFirst ? 'first' : ''} ${isLast ? 'last' : ''}`}
    >
      <div className="words">
        <span className="name">
          {title}
          {isModified && <Badge accent>{t('modified', 'Modified')}</Badge>}
          {setting.requiresRestart && <Badge>{t('restart', 'Restart')}</Badge>}
        </span>
        <small>{settingDescription(t, setting)}</small>
        {setting.key === 'ai.semanticSearch' && value === true && <SemanticSearchStatus />}
      </div>
      {isModified && (
        <IconButton
          className="near"
          icon={RotateCcw}
          label={t('resetToDefault', 'Reset to default')}
          onClick={onReset}
        />
      )}
      <div className="editor">
        <SettingEditor setting={setting} label={title} value={value} onChange={onChange} />
      </div>
    </div>
  )
}
