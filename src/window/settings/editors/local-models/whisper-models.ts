import { create } from 'zustand'
import { findAppBridge } from '#core/runtime/index.ts'
import { trackEvent } from '#core/telemetry/track-event.ts'
import type { WhisperTier } from '#shared/channels/local-models.ts'
import { describeLocalModelError } from './describe-local-model-error.ts'

interface WhisperModels {
  downloaded: readonly WhisperTier[]
  isProgramPresent: boolean
  downloads: Partial<Record<WhisperTier, { received: number; total: number }>>
  message: string
}

/** Outlives the settings screen, since a download goes on when the user closes it. */
export const whisperModels = create<WhisperModels>(() => ({
  downloaded: [],
  isProgramPresent: true,
  downloads: {},
  message: '',
}))

export async function refreshWhisperModels(): Promise<void> {
  const status = await findAppBridge()
    ?.whisperModelStatus?.()
    .catch(() => undefined)
  // Without an answer, the list stays as it is.
  if (status?.success) whisperModels.setState({ downloaded: status.downloaded, isProgramPresent: status.binaryPresent })
}

const showProgress = (tier: WhisperTier, received: number, total: number) =>
  whisperModels.setState(({ downloads }) => ({ downloads: { ...downloads, [tier]: { received, total } } }))

export async function downloadWhisperModel(tier: WhisperTier): Promise<void> {
  const start = Date.now()
  const failed = 'The model could not be downloaded'
  whisperModels.setState({ message: '' })
  showProgress(tier, 0, 0)
  const bridge = findAppBridge()
  const stopFollowing = bridge?.onWhisperDownloadProgress?.(
    (progress) => progress.tier === tier && showProgress(tier, progress.received, progress.total),
  )
  try {
    const answer = await bridge?.whisperModelDownload?.({ tier })
    if (answer?.success) {
      const seconds = Math.round((Date.now() - start) / 1000)
      const size_bytes = whisperModels.getState().downloads[tier]?.total ?? 0
      trackEvent('whisper_local_model_downloaded', { tier, size_bytes, seconds })
      await refreshWhisperModels()
    } else whisperModels.setState({ message: answer?.error ? `${failed}: ${answer.error}` : failed })
  } catch (error) {
    whisperModels.setState({ message: describeLocalModelError(error, failed) })
  }
  stopFollowing?.()
  whisperModels.setState(({ downloads: { [tier]: _ended, ...downloads } }) => ({ downloads }))
}

export async function deleteWhisperModel(tier: WhisperTier): Promise<void> {
  await findAppBridge()
    ?.whisperModelDelete?.({ tier })
    .catch(() => {})
  await refreshWhisperModels()
}
