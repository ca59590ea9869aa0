import { Check, Download, Trash } from 'lucide-react'
import { useEffect } from 'react'
import { Button, Icon, IconButton, Progress, Spinner } from '#core/ui/index.ts'
import { WHISPER_TIER_CHOICES } from './model-tiers.ts'
import { deleteWhisperModel, downloadWhisperModel, refreshWhisperModels, whisperModels } from './whisper-models.ts'
import './local-models.css'

const percentOf = ({ received, total }: { received: number; total: number }) =>
  total ? Math.min(100, Math.round((received / total) * 100)) : 0

/** The models that turn speech into text on this computer: to fetch, to choose, to delete. */
export function WhisperModelList({ value, onChange }: { value: string; onChange(tier: string): void }) {
  const { downloaded, isProgramPresent, downloads, message } = whisperModels()
  useEffect(() => {
    void refreshWhisperModels()
    // Whoever comes back has read it.
    return () => whisperModels.setState({ message: '' })
  }, [])

  if (!isProgramPresent)
    return (
      <p className="model-notice">
        Local Whisper is not available in this desktop build. Use OpenAI Whisper or Google Gemini for transcription.
      </p>
    )
  return (
    <div className="local-models" role="group" aria-label="Local Whisper models">
      {WHISPER_TIER_CHOICES.map(({ tier, label, size }) => {
        const progress = downloads[tier]
        return (
          <div key={tier} className={`local-model ${tier === value ? 'chosen' : ''}`}>
            <button type="button" className="choose" aria-pressed={tier === value} onClick={() => onChange(tier)}>
              <i className="mark">{tier === value && <Icon of={Check} />}</i>
              <b>{label}</b>
              <small dir="ltr">{size}</small>
            </button>
            {progress ? (
              <span className="state">
                <Spinner />
                <span className="number">{percentOf(progress)}%</span>
              </span>
            ) : downloaded.includes(tier) ? (
              <IconButton icon={Trash} label={`Delete ${label} model`} onClick={() => void deleteWhisperModel(tier)} />
            ) : (
              <Button
                kind="plain"
                icon={Download}
                data-tip={`Download ${label} model (${size})`}
                onClick={() => void downloadWhisperModel(tier)}
              >
                Get
              </Button>
            )}
            {progress && <Progress label={`${label} model`} part={percentOf(progress) / 100} />}
          </div>
        )
      })}
      {message && (
        <p className="models-note warning" role="status">
          {message}
        </p>
      )}
    </div>
  )
}
