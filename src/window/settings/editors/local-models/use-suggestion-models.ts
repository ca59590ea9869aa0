import { useCallback, useEffect, useRef, useState } from 'react'
import { findAppBridge } from '#core/runtime/index.ts'
import { trackEvent } from '#core/telemetry/track-event.ts'
import type { LocalSuggestionModelStatus, SuggestionTier } from '#shared/channels/local-models.ts'
import type { IpcResult } from '#shared/result.ts'
import { describeLocalModelError } from './describe-local-model-error.ts'
import { announceSuggestionModelChange } from './model-changes.ts'
import { LOCAL_SUGGESTION_MODELS } from './model-tiers.ts'

const paused = 'Download paused. Choose Download to resume from the cached file.'

const pollMs = 2000

interface Progress {
  tier: SuggestionTier
  file: string
  percent: number
}

const missing = () => Promise.reject(new Error('No handler registered for local suggestions'))

async function askStatus(): Promise<LocalSuggestionModelStatus> {
  const answer = await (findAppBridge()?.localSuggestionModelStatus?.() ?? missing())
  if (!answer.success) throw new Error(answer.error)
  return answer
}

/** The suggestion models of this computer and what can be done with them. The main process holds the truth. */
export function useSuggestionModels(onEnabledChange: (enabled: boolean) => void) {
  const [status, setStatus] = useState<LocalSuggestionModelStatus | null>(null)
  const [progress, setProgress] = useState<Progress | null>(null)
  const [message, setMessage] = useState('')
  const [busyTier, setBusyTier] = useState<SuggestionTier | null>(null)
  const [isRemoving, setRemoving] = useState(false)
  const [hardwarePercent, setHardwarePercent] = useState<number | null>(null)
  const wasPaused = useRef(false)

  const refresh = useCallback(
    () =>
      askStatus().then(setStatus, (error) => {
        setStatus(null)
        setMessage(describeLocalModelError(error, 'Local model status could not be loaded.'))
      }),
    [],
  )

  useEffect(() => {
    void refresh()
    const bridge = findAppBridge()
    const removers = [
      bridge?.onLocalSuggestionDownloadProgress?.(({ tier, file, percent }) => {
        setProgress({ tier, file, percent })
        setStatus((now) => now && { ...now, downloadingTier: tier })
      }),
      bridge?.onLocalSuggestionRuntimeProgress?.(({ percent, finished }) => {
        setHardwarePercent(finished ? null : percent)
        if (finished) void refresh()
      }),
    ]
    return () => removers.forEach((remove) => remove?.())
  }, [refresh])

  // With a status, only that counts: the last event of a download that was started elsewhere may stay in `progress`.
  const downloadingTier = status ? status.downloadingTier : (progress?.tier ?? null)
  /** It was started before the settings were opened, so no answer tells when it ends. */
  const isStartedElsewhere = downloadingTier !== null && busyTier === null
  useEffect(() => {
    if (!isStartedElsewhere) return
    const poll = setInterval(refresh, pollMs)
    return () => clearInterval(poll)
  }, [isStartedElsewhere, refresh])

  /** Returns whether the main process has done what it was asked for. If not, a message says why. */
  async function succeeds(answer: Promise<IpcResult> | undefined, fallback: string): Promise<boolean> {
    setMessage('')
    try {
      const { success, error } = await (answer ?? missing())
      if (success) announceSuggestionModelChange()
      else setMessage(error || fallback)
      return success
    } catch (error) {
      setMessage(describeLocalModelError(error, fallback))
      return false
    }
  }

  async function download(tier: SuggestionTier) {
    const { telemetryId: model, sizeBytes } = LOCAL_SUGGESTION_MODELS[tier]
    const start = Date.now()
    wasPaused.current = false
    setBusyTier(tier)
    setProgress({ tier, file: 'Preparing model...', percent: 0 })
    setStatus((now) => now && { ...now, downloadingTier: tier })
    trackEvent('local_suggestion_model_download_started', { tier, model })
    if (await succeeds(findAppBridge()?.localSuggestionModelDownload?.({ tier }), 'Model download failed.')) {
      onEnabledChange(true)
      const seconds = Math.round((Date.now() - start) / 1000)
      trackEvent('local_suggestion_model_downloaded', { tier, model, size_bytes: sizeBytes, seconds })
    } else if (wasPaused.current) setMessage(paused)
    setBusyTier(null)
    setProgress(null)
    await refresh()
  }

  async function pause() {
    wasPaused.current = true
    if (await succeeds(findAppBridge()?.localSuggestionModelCancel?.(), 'Model download could not be paused.')) {
      setProgress(null)
      setMessage(paused)
    }
    setBusyTier(null)
    await refresh()
  }

  async function select(tier: SuggestionTier) {
    if (status?.selectedTier === tier) return
    setBusyTier(tier)
    if (await succeeds(findAppBridge()?.localSuggestionModelSelect?.({ tier }), 'Model could not be selected.'))
      trackEvent('local_suggestion_model_selected', { tier, model: LOCAL_SUGGESTION_MODELS[tier].telemetryId })
    setBusyTier(null)
    await refresh()
  }

  async function removeAll() {
    setRemoving(true)
    if (await succeeds(findAppBridge()?.localSuggestionModelDelete?.(), 'Models could not be removed.')) {
      onEnabledChange(false)
      trackEvent('local_suggestion_model_removed')
    }
    await refresh()
    setRemoving(false)
  }

  async function downloadHardwareSupport() {
    setHardwarePercent(0)
    await succeeds(findAppBridge()?.localSuggestionRuntimeDownload?.(), 'Hardware support could not be downloaded.')
    setHardwarePercent(null)
    await refresh()
  }

  return {
    status,
    progress,
    message,
    busyTier,
    isRemoving,
    hardwarePercent: hardwarePercent ?? 0,
    isHardwareBusy: hardwarePercent !== null || status?.runtime?.state === 'downloading',
    downloadingTier,
    download,
    pause,
    select,
    removeAll,
    downloadHardwareSupport,
  }
}
