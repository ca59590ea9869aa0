import { useEffect, useState } from 'react'
import { useTranslation } from '#core/language/index.ts'
import { Button, Spinner } from '#core/ui/index.ts'
import { settingsService } from '#core/settings/index.ts'
import { foldSearchText } from '#shared/search/index.ts'
import { SearchPicker, type PickerChoice } from './search-picker.tsx'

export interface PickerProps {
  /** The title of the setting, read aloud. */
  label: string
  value: string
  onChange(value: string): void
}

type Loading =
  | { status: 'loading' }
  | { status: 'error'; error: string }
  | { status: 'loaded'; fonts: readonly string[] }

const inFont = (font: string) => ({ fontFamily: `'${font}', var(--font-ui)` })

/** The fonts of this computer, each written in itself. */
export function FontPicker({ label, value, onChange }: PickerProps) {
  const { t } = useTranslation('settings')
  const [state, setState] = useState<Loading>({ status: 'loading' })
  const [asked, setAsked] = useState(0)
  const failed = t('fontLoadError', 'Could not load system fonts')
  useEffect(() => {
    let shown = true
    settingsService.listSystemFonts().then(
      ({ ok, fonts = [], error }) =>
        shown && setState(ok ? { status: 'loaded', fonts } : { status: 'error', error: error || failed }),
      () => shown && setState({ status: 'error', error: failed }),
    )
    return () => void (shown = false)
  }, [asked, failed])
  const retry = () => {
    setState({ status: 'loading' })
    setAsked(asked + 1)
  }

  if (state.status === 'loading')
    return (
      <span className="waiting">
        <Spinner />
        {t('fontLoading', 'Loading fonts...')}
      </span>
    )
  if (state.status === 'error')
    return (
      <span className="waiting">
        <span className="failed">{state.error}</span>
        <Button onClick={retry}>{t('retry', 'Retry')}</Button>
      </span>
    )
  const systemFont = t('fontSystemDefault', 'System Default')
  const matching = (query: string) =>
    query ? state.fonts.filter((font) => foldSearchText(font).includes(query)) : state.fonts
  const find = (query: string): PickerChoice[] => [
    { value: '', label: systemFont },
    ...matching(query).map((font) => ({ value: font, label: font, style: inFont(font) })),
  ]
  return (
    <SearchPicker
      label={label}
      value={value}
      shown={value ? <span style={inFont(value)}>{value}</span> : systemFont}
      placeholder={t('fontSearch', 'Search fonts...')}
      find={find}
      note={(choices) =>
        choices.length > 1 ? undefined : t('noSettingsFound', 'No settings found matching your search.')
      }
      onChoose={onChange}
    />
  )
}
