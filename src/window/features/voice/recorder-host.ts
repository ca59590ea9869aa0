import { createStore } from 'zustand'
import { getVoicePort, hapticLight, hapticMedium } from '#core/platform/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { settingsService } from '#core/settings/index.ts'
import { BREAKPOINTS, confirmAction } from '#core/ui/index.ts'
import { appStore, uiController, uiStore } from '#core/workspace/index.ts'
import { SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'
import { errorText } from '#shared/result.ts'
import { createAudioRecorder } from './audio-recorder.ts'
import { voiceController, type RecorderPlatform, type VoiceRecordingCapture } from './voice-controller.ts'

interface RecorderHostState {
  isSaving: boolean
  /** A recording that could not be saved. It stays here until it is saved or the user discards it. */
  unsaved: { capture: VoiceRecordingCapture; error: string } | null
}

/** A slip of the finger: nothing to ask back for. */
const WORTH_KEEPING_MS = 2000

/** Too long to be said once more. */
const WORTH_ASKING_MS = 30_000

const discardPieces = ({ recordingId }: VoiceRecordingCapture) => getVoicePort().discardPieces({ recordingId })

const LOST = 'A recording could not be saved.'

/** What the recorder's screens do. A recording ends in a note, or by the user's own wish. */
function createRecorderHost() {
  const store = createStore<RecorderHostState>(() => ({ isSaving: false, unsaved: null }))
  const platform = (): RecorderPlatform => (innerWidth < BREAKPOINTS.md ? 'mobile' : 'desktop')
  let openedAt = 0

  /** A recording that was brought back is saved while the next one may be running. */
  function close() {
    if (!isRunning()) uiStore.getState().closeVoiceRecorder()
  }

  /** The new places of vaults whose folders were moved since a recording began there. */
  const movedVaults = new Map<string, string>()
  findAppBridge()?.onFileRenamed?.(({ oldPath, newPath }) => {
    if (oldPath === appStore.getState().vaultPath) movedVaults.set(oldPath, newPath)
  })

  /** True when there is a note. */
  async function save(recorded: VoiceRecordingCapture): Promise<boolean> {
    const capture = { ...recorded, vaultPath: movedVaults.get(recorded.vaultPath) ?? recorded.vaultPath }
    store.setState({ isSaving: true, unsaved: null })
    let error: string
    try {
      const saved = await voiceController.completeRecording(capture, platform())
      if (saved.success || saved.isTooShort) {
        if (!saved.success) {
          uiController.showToast(saved.error ?? 'Could not save recording.', 'error')
          void discardPieces(capture)
        }
        close()
        return saved.success
      }
      error = saved.error || 'Could not save recording.'
    } catch (failure) {
      error = errorText(failure) || 'Recording failed to save.'
    } finally {
      store.setState({ isSaving: false })
    }
    store.setState({ unsaved: { capture, error } })
    // The user may have closed the recorder while the interrupted recording was saved.
    uiStore.getState().openVoiceRecorder()
    return false
  }

  const recorder = createAudioRecorder({
    async onInterrupted(capture, error) {
      if (await save(capture)) uiController.showToast(`The recording ended early and was saved. ${error}`, 'warning')
    },
  })
  const duration = () => recorder.status.getState().duration
  const isRunning = () => ['recording', 'paused'].includes(recorder.status.getState().state)

  let isAsking = false
  /** The recording goes on until the user has decided, and may end by itself before. */
  async function mayDiscard(): Promise<boolean> {
    if (!isRunning() || duration() <= WORTH_ASKING_MS) return true
    if (isAsking) return false
    isAsking = true
    const isSure = await confirmAction({
      title: 'Discard the recording?',
      text: 'It has not been saved yet.',
      action: 'Discard',
      cancel: 'Keep recording',
      danger: true,
    })
    isAsking = false
    return isSure && isRunning()
  }

  function pause(): boolean {
    if (store.getState().isSaving || recorder.status.getState().state !== 'recording') return false
    void hapticLight()
    recorder.pause()
    voiceController.recordingPaused(duration(), platform())
    return true
  }

  async function keepBeforeLeaving(): Promise<void> {
    const { unsaved } = store.getState()
    const areKept = await Promise.all([
      recorder.keepNow(),
      !unsaved || voiceController.keepRecording(unsaved.capture, platform()),
    ])
    if (areKept.includes(false)) throw Object.assign(new Error(LOST), { reason: LOST })
  }

  addEventListener(SAVE_EVENT, (event) => {
    const { path, wait } = (event as CustomEvent<SaveRequest>).detail
    if (path === undefined) wait(keepBeforeLeaving())
  })

  return {
    store,
    status: recorder.status,

    /** Each time the recorder opens. */
    open(): void {
      if (store.getState().unsaved || store.getState().isSaving) return
      openedAt = Date.now()
      voiceController.recordingStarted(platform())
      const { vaultPath } = appStore.getState()
      const destinationFolder = settingsService.get('voice.destinationFolder')
      void recorder.start({ platform: platform(), vaultPath: vaultPath ?? '', destinationFolder })
    },

    async cancel(): Promise<void> {
      if (store.getState().isSaving || recorder.status.getState().state === 'stopping') return
      if (!(await mayDiscard())) return
      void hapticLight()
      if (isRunning()) voiceController.recordingCancelled(Date.now() - openedAt, platform())
      const isWorthKeeping = isRunning() && duration() >= WORTH_KEEPING_MS
      const stopped = isWorthKeeping && recorder.stop()
      if (!stopped) recorder.cancel()
      uiStore.getState().closeVoiceRecorder()
      const capture = stopped && (await stopped)
      if (!capture) return
      // The pieces on the disk are deleted, too, since the next start would otherwise restore the discarded recording.
      void discardPieces(capture)
      uiController.showToast('Recording discarded', 'info', { label: 'Undo', onPress: () => void save(capture) })
    },

    pause,
    /** The recorder is hidden, so the desktop shows a message. */
    pauseWhileHidden(): void {
      if (pause()) void getVoicePort().announcePause()
    },
    resume(): void {
      if (store.getState().isSaving) return
      void hapticLight()
      recorder.resume()
      voiceController.recordingResumed(duration(), platform())
    },

    async stopAndSave(): Promise<void> {
      if (store.getState().isSaving) return
      void hapticMedium()
      store.setState({ isSaving: true })
      const capture = await recorder.stop()
      if (capture) return void (await save(capture))
      store.setState({ isSaving: false })
      // Otherwise the screen shows what went wrong.
      if (recorder.status.getState().state === 'idle') close()
    },

    async tryAgain(): Promise<void> {
      const { unsaved } = store.getState()
      if (unsaved) await save(unsaved.capture)
    },
    async discardUnsaved(): Promise<void> {
      const { unsaved } = store.getState()
      const isSure = await confirmAction({
        title: 'Discard the recording?',
        text: 'It has not been saved, so it will be gone.',
        action: 'Discard',
        danger: true,
      })
      if (!unsaved || !isSure) return
      store.setState({ unsaved: null })
      close()
      await discardPieces(unsaved.capture)
    },
    async closeUnsaved(): Promise<void> {
      const { unsaved } = store.getState()
      store.setState({ unsaved: null })
      close()
      if (!unsaved) return
      const isKept = await voiceController.keepRecording(unsaved.capture, platform())
      if (!isKept) store.setState({ unsaved })
      const next = isKept ? 'It becomes a note as soon as it can be saved.' : 'Open the recorder to save it.'
      uiController.showToast(`The recording is kept. ${next}`, 'info')
    },
  }
}

export const recorderHost = createRecorderHost()
