import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from '#core/language/index.ts'
import { Button, Dot, Select, Spinner } from '#core/ui/index.ts'
import { settingsService, useSetting } from '#core/settings/index.ts'
import { OLLAMA_DEFAULT_URL } from '#shared/settings/index.ts'
import type { PickerProps } from './font-picker.tsx'

type Answer =
  | { status: 'loading' }
  | { status: 'error'; error: string }
  | { status: 'connected'; models: readonly string[] }

/** The models that the Ollama server offers now. */
export function OllamaModelPicker({ label, value, onChange }: PickerProps) {
  const { t } = useTranslation('settings')
  const url = useSetting('ai.ollama.url')[0] || OLLAMA_DEFAULT_URL
  const [answer, setAnswer] = useState<Answer>({ status: 'loading' })
  const [asked, setAsked] = useState(0)
  const refresh = useCallback(() => {
    setAnswer({ status: 'loading' })
    setAsked((times) => times + 1)
  }, [])
  const takeFirst = useEffectEvent((models: readonly string[]) => {
    if (!value && models[0]) onChange(models[0])
  })

  useEffect(() => {
    let wanted = true
    settingsService.listOllamaModels(url).then(
      ({ ok, models, error }) => {
        if (!wanted) return
        setAnswer(ok ? { status: 'connected', models } : { status: 'error', error: error || 'Connection failed' })
        if (ok) takeFirst(models)
      },
      (error) => {
        console.warn('[settings] failed to fetch Ollama models', error)
        if (wanted) setAnswer({ status: 'error', error: 'Could not reach Ollama' })
      },
    )
    return () => void (wanted = false)
  }, [url, value, asked])

  if (answer.status === 'loading')
    return (
      <span className="waiting">
        <Spinner />
        {t('connectingOllama', 'Connecting to Ollama...')}
      </span>
    )
  if (answer.status === 'error')
    return (
      <span className="waiting">
        <span className="failed">{answer.error}</span>
        <Button onClick={refresh}>{t('retry', 'Retry')}</Button>
      </span>
    )
  if (!answer.models.length)
    return (
      <span className="waiting">
        <span>
          {t('noModelsFound', 'No models found.')} {t('pullModel', 'Pull one with')}{' '}
          <code>ollama pull llama3.1:8b</code>
        </span>
        <Button onClick={refresh}>{t('refresh', 'Refresh')}</Button>
      </span>
    )
  const choices = answer.models.map((model) => ({ value: model, label: model }))
  // A model that the server has no more stays chosen until the user picks another.
  if (!answer.models.includes(value)) choices.unshift({ value: '', label: t('selectModel', 'Select a model...') })
  return (
    <span className="waiting">
      <span data-tip={t('connectedOllama', 'Connected to Ollama')}>
        <Dot tint="var(--success)" />
      </span>
      <Select
        label={label}
        value={answer.models.includes(value) ? value : ''}
        choices={choices}
        onChange={(model) => model && onChange(model)}
      />
      <Button kind="plain" onClick={refresh}>
        {t('refresh', 'Refresh')}
      </Button>
    </span>
  )
}
