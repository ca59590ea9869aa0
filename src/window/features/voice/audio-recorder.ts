import { createStore } from 'zustand'
import { settingsService } from '#core/settings/index.ts'
import { errorText } from '#shared/result.ts'
import { createLevelMeter, LIVE_LEVEL_BUFFER_SIZE, type LevelMeter } from './level-meter.ts'
import { createRecordingPieces, type RecordingPieces } from './recording-pieces.ts'
import type { RecorderPlatform, VoiceRecordingCapture } from './voice-controller.ts'

export interface AudioRecorderStatus {
  state: 'idle' | 'requesting' | 'recording' | 'paused' | 'stopping' | 'denied' | 'error'
  /** Milliseconds, without pauses. */
  duration: number
  error: string | null
  /** The loudness of the latest frames, the oldest first. */
  levels: readonly number[]
}

const MICROPHONE = { audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true } }
const RETRY_DELAY_MS = 250
const TIME_SLICE_MS = 250
const TICK_MS = 100
const RECORDER_MIME_TYPES = [
  'audio/webm;codecs=opus',
  'audio/webm',
  'audio/mp4;codecs=mp4a.40.2',
  'audio/mp4',
  'audio/ogg;codecs=opus',
  'audio/ogg',
]
const NO_LEVELS: readonly number[] = Array.from({ length: LIVE_LEVEL_BUFFER_SIZE }, () => 0)

const pickRecorderMimeType = () => RECORDER_MIME_TYPES.find((type) => MediaRecorder.isTypeSupported(type))

export interface AudioRecorderOptions {
  /**
   * Called if the recording ends by itself, for example because the microphone was unplugged. `capture` is the
   * recording up to then.
   */
  onInterrupted(capture: VoiceRecordingCapture, error: string): void | Promise<void>
}

export interface RecordingPlace {
  platform: RecorderPlatform
  vaultPath: string
  destinationFolder: string
}

interface Session {
  recorder: MediaRecorder
  chunks: Blob[]
  pieces: RecordingPieces
  meter: LevelMeter | null
  recordingId: string
  vaultPath: string
  recordedAt: number
  /** The total length of the parts before the last pause. */
  accumulated: number
  /** By `performance.now()`, which stands still while the machine sleeps, as the recording does. */
  runningSince: number | null
  ticks: ReturnType<typeof setInterval>
  error: string | null
  isCancelled: boolean
  onEnd?(capture: VoiceRecordingCapture | null): void
}

/** Records one voice memo at a time from the microphone. */
export function createAudioRecorder({ onInterrupted }: AudioRecorderOptions) {
  const status = createStore<AudioRecorderStatus>(() => ({
    state: 'idle',
    duration: 0,
    error: null,
    levels: NO_LEVELS,
  }))
  /** Counts the starts and cancels: a start that waited for the microphone may be unwanted by now. */
  let generation = 0
  let session: Session | null = null

  const elapsed = ({ accumulated, runningSince }: Session) =>
    accumulated + (runningSince === null ? 0 : Math.round(performance.now() - runningSince))

  const refuse = (state: 'denied' | 'error', error: string) => status.setState({ state, error })

  async function requestMicrophone(isWanted: () => boolean): Promise<MediaStream | null> {
    try {
      return await navigator.mediaDevices.getUserMedia(MICROPHONE)
    } catch (error) {
      console.warn('[Voice] The microphone did not answer, trying again:', error)
    }
    await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS))
    return isWanted() ? navigator.mediaDevices.getUserMedia(MICROPHONE) : null
  }

  const release = (stream: MediaStream) => stream.getTracks().forEach((track) => track.stop())

  function beginStretch(current: Session) {
    current.runningSince = performance.now()
    current.meter?.follow()
    current.ticks = setInterval(() => status.setState({ duration: elapsed(current) }), TICK_MS)
  }
  function endStretch(current: Session) {
    clearInterval(current.ticks)
    current.meter?.rest()
    current.accumulated = elapsed(current)
    current.runningSince = null
    status.setState({ duration: current.accumulated })
  }

  /** The recorder has given all it had. */
  async function finish(current: Session): Promise<void> {
    if (session !== current) return
    endStretch(current)
    session = null
    current.meter?.close()
    release(current.recorder.stream)
    const { chunks, isCancelled, error, onEnd, accumulated: durationMs, recordingId, vaultPath, recordedAt } = current
    const isLost = !isCancelled && !chunks.length
    status.setState({
      duration: 0,
      ...(isLost ? { state: 'error', error: error ?? 'Recording failed.' } : { state: 'idle' }),
    })
    if (isCancelled || isLost) {
      onEnd?.(null)
      await current.pieces.discard()
      return
    }
    const mimeType = current.recorder.mimeType || 'audio/webm'
    const [sound] = await Promise.all([new Blob(chunks).arrayBuffer(), current.pieces.flush(durationMs)])
    const capture = { recordingId, vaultPath, bytes: new Uint8Array(sound), mimeType, durationMs, recordedAt }
    if (onEnd) onEnd(capture)
    else await onInterrupted(capture, error ?? 'The microphone was disconnected.')
  }

  function stopRecorder(current: Session) {
    try {
      current.recorder.stop()
    } catch (error) {
      console.error('[audioRecorder] could not stop:', error)
      current.error ??= 'Could not finalize the recording.'
      void finish(current)
    }
  }

  function begin(stream: MediaStream, { platform, vaultPath, destinationFolder }: RecordingPlace) {
    const picked = pickRecorderMimeType()
    const recorder = new MediaRecorder(stream, picked ? { mimeType: picked } : undefined)
    const recordingId = crypto.randomUUID()
    const recordedAt = Date.now()
    const mimeType = picked ?? 'audio/webm'
    const about = { recordingId, vaultPath, recordedAt, mimeType, deviceId: platform, destinationFolder }
    const current: Session = {
      recorder,
      chunks: [],
      pieces: createRecordingPieces(about),
      meter: null,
      recordingId,
      vaultPath,
      recordedAt,
      accumulated: 0,
      runningSince: null,
      ticks: 0 as never,
      error: null,
      isCancelled: false,
    }
    recorder.addEventListener('dataavailable', ({ data }) => {
      if (!data.size) return
      current.chunks.push(data)
      if (!current.isCancelled) current.pieces.add(data, elapsed(current))
    })
    recorder.addEventListener('stop', () => void finish(current))
    recorder.addEventListener('error', (event) => {
      current.error = errorText((event as ErrorEvent).error ?? 'Recording failed.')
      // The recorder may have stopped by itself, which it reports after this.
      if (recorder.state !== 'inactive') stopRecorder(current)
    })
    recorder.start(TIME_SLICE_MS)
    session = current
    try {
      current.meter = createLevelMeter(stream, {
        isSlow: !settingsService.get('advanced.hardwareAcceleration'),
        onLevel: (level) =>
          status.setState(({ levels }) => ({ levels: [...levels.slice(1 - LIVE_LEVEL_BUFFER_SIZE), level] })),
      })
    } catch (error) {
      console.warn('[audioRecorder] failed to set up visualizer (optional)', error)
    }
    beginStretch(current)
    status.setState({ state: 'recording' })
  }

  async function start(place: RecordingPlace): Promise<void> {
    if (session || status.getState().state === 'requesting') return
    const own = ++generation
    const isWanted = () => own === generation
    status.setState({ state: 'requesting', error: null, duration: 0, levels: NO_LEVELS })
    if (!navigator.mediaDevices?.getUserMedia)
      return refuse('error', 'Microphone access is not available on this device.')
    let stream: MediaStream | null
    try {
      stream = await requestMicrophone(isWanted)
    } catch (error) {
      if (!isWanted()) return
      console.warn('[Voice] No microphone:', error)
      const name = error instanceof DOMException ? error.name : ''
      if (['NotAllowedError', 'SecurityError'].includes(name))
        return refuse('denied', 'Microphone permission was denied. Enable it in system settings to record.')
      if (name === 'NotFoundError') return refuse('error', 'No microphone was found. Connect one and try again.')
      return refuse('error', errorText(error) || 'Could not access microphone.')
    }
    if (!stream) return
    if (!isWanted()) return release(stream)
    try {
      begin(stream, place)
    } catch (error) {
      console.error('[Voice] The recorder could not start:', error)
      release(stream)
      refuse('error', errorText(error) || 'MediaRecorder is not supported in this environment.')
    }
  }

  return {
    status,
    start,
    /** Null when there was nothing to record, or the recording has been cancelled. */
    stop(): Promise<VoiceRecordingCapture | null> {
      const current = session
      if (!current || status.getState().state === 'stopping') return Promise.resolve(null)
      if (current.runningSince !== null) endStretch(current)
      status.setState({ state: 'stopping' })
      return new Promise((resolve) => {
        current.onEnd = resolve
        stopRecorder(current)
      })
    },
    cancel(): void {
      generation++
      const current = session
      if (!current) return status.setState({ state: 'idle', duration: 0, error: null })
      current.isCancelled = true
      stopRecorder(current)
      void finish(current)
    },
    pause(): void {
      if (!session || status.getState().state !== 'recording') return
      endStretch(session)
      session.recorder.pause()
      status.setState({ state: 'paused' })
    },
    resume(): void {
      if (!session || status.getState().state !== 'paused') return
      session.recorder.resume()
      beginStretch(session)
      status.setState({ state: 'recording' })
    },
    /** Puts on the disk what has been recorded so far. Returns false if that failed. */
    keepNow: async (): Promise<boolean> => !session || session.pieces.flush(elapsed(session)),
  }
}
