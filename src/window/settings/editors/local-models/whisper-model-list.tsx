import { Check, Download, Trash } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import { findAppBridge } from '#core/runtime/index.ts'
import { trackEvent } from '#core/telemetry/track-event.ts'
import { Button, Icon, IconButton, Progress, Spinner } from '#core/ui/index.ts'
import type { WhisperModelStatus, WhisperTier } from '#shared/channels/local-models.ts'
import { describeLocalModelError } from './describe-local-model-error.ts'
import { WHISPER_TIER_CHOICES } from './model-tiers.ts'
import './local-models.css'

type Downloads = Partial<Record<WhisperTier, { received: number; total: number }>>

const percentOf = ({ received, total }: { received: number; total: number }) =>
  total ? Math.min(100, Math.round((received / total) * 100)) : 0

/** Without an answer, the list stays as it is. */
const askStatus = async () =>
  findAppBridge()
    ?.whisperModelStatus?.()
    .catch(() => undefined)

/** The models that turn speech into text on this computer: to fetch, to choose, to delete. */
export function WhisperModelList({ value, onChange }: { value: string; onChange(tier: string): void }) {
  const [downloaded, setDownloaded] = useState<readonly WhisperTier[]>([])
  const [isProgramPresent, setProgramPresent] = useState(true)
  const [downloads, setDownloads] = useState<Downloads>({})
  const [message, setMessage] = useState('')
  const totals = useRef<Downloads>({})

  const show = useCallback((status: WhisperModelStatus | undefined) => {
    if (!status?.success) return
    setDownloaded(status.downloaded)
    setProgramPresent(status.binaryPresent)
  }, [])
  useEffect(() => {
    void askStatus().then(show)
    return findAppBridge()?.onWhisperDownloadProgress?.(({ tier, received, total }) => {
      totals.current[tier] = { received, total }
      setDownloads((all) => (all[tier] ? { ...all, [tier]: { received, total } } : all))
    })
  }, [show])

  async function download(tier: WhisperTier) {
    const start = Date.now()
    delete totals.current[tier]
    setMessage('')
    const failed = 'The model could not be downloaded'
    setDownloads((all) => ({ ...all, [tier]: { received: 0, total: 0 } }))
    try {
      const answer = await findAppBridge()?.whisperModelDownload?.({ tier })
      if (answer?.success) {
        const seconds = Math.round((Date.now() - start) / 1000)
        trackEvent('whisper_local_model_downloaded', { tier, size_bytes: totals.current[tier]?.total ?? 0, seconds })
        show(await askStatus())
      } else setMessage(answer?.error ? `${failed}: ${answer.error}` : failed)
    } catch (error) {
      setMessage(describeLocalModelError(error, failed))
    } finally {
      setDownloads(({ [tier]: _ended, ...others }) => others)
    }
  }
  async function remove(tier: WhisperTier) {
    await findAppBridge()
      ?.whisperModelDelete?.({ tier })
      .catch(() => {})
    show(await askStatus())
  }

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
              <IconButton icon={Trash} label={`Delete ${label} model`} onClick={() => void remove(tier)} />
            ) : (
              <Button
                kind="plain"
                icon={Download}
                data-tip={`Download ${label} model (${size})`}
                onClick={() => void download(tier)}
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
