import { Mic, MicOff, Pause, Play, Square, TriangleAlert, X } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react'
import { useStore } from 'zustand'
import { useSetting } from '#core/settings/index.ts'
import { formatDuration } from '#core/lib/index.ts'
import { Button, Icon, IconButton, Modal, useIsMobile } from '#core/ui/index.ts'
import { uiStore } from '#core/workspace/index.ts'
import type { AudioRecorderStatus } from './audio-recorder.ts'
import { recorderHost } from './recorder-host.ts'
import { padWaveformLevels, WAVEFORM_BAR_MAX_PX, WAVEFORM_BAR_MIN_PX } from './waveform.ts'
import { voiceController } from './voice-controller.ts'
import styles from './voice-recorder.module.css'

interface Shown {
  state: AudioRecorderStatus['state']
  saving: boolean
}

/** Focuses the button that goes on as soon as it can be pressed, so that Enter is enough. */
function useNextButton(canPress = true) {
  const button = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (canPress) button.current?.focus()
  }, [canPress])
  return button
}

function VoiceLevelBars({ active }: { active: boolean }) {
  const levels = useStore(recorderHost.status, (status) => status.levels)
  return (
    <div className={`${styles.bars} ${active ? styles.active : ''}`} aria-hidden>
      {padWaveformLevels(levels).map((level, index) => (
        <i
          key={index}
          style={{
            height: WAVEFORM_BAR_MIN_PX + level * (WAVEFORM_BAR_MAX_PX - WAVEFORM_BAR_MIN_PX),
            opacity: active ? 0.55 + level * 0.45 : undefined,
          }}
        />
      ))}
    </div>
  )
}

function RecordingStatus({ state, saving }: Shown) {
  const duration = useStore(recorderHost.status, (status) => formatDuration(status.duration))
  return (
    <div className={`${styles.status} ${saving ? styles.saving : ''}`} role="timer" dir="ltr">
      {(state === 'recording' || state === 'paused') && <i className={styles[state]} />}
      {duration}
    </div>
  )
}

/** Warns before somebody speaks that the memo can be read without a password. */
function ProtectedDestination() {
  const [folder, setFolder] = useState<string | null>(null)
  useEffect(() => {
    voiceController.findProtectedDestination().then(setFolder, (error) => {
      console.warn('[voice] could not check whether the folder for voice notes is protected', error)
    })
  }, [])
  return (
    folder && (
      <p role="status">
        <bdi>{folder}</bdi> is protected, so this memo is saved outside it, at the top of your vault. It can be read
        without a password.
      </p>
    )
  )
}

const SavingIndicator = () => (
  <span className={styles.dots} role="img" aria-label="Saving">
    <i />
    <i />
    <i />
  </span>
)

function Controls({ state, saving }: Shown) {
  const isRunning = (state === 'recording' || state === 'paused') && !saving
  const isPaused = state === 'paused'
  const stop = useNextButton(isRunning)
  return (
    <div className={styles.controls}>
      {isRunning && (
        <IconButton
          className={styles.pause}
          icon={isPaused ? Play : Pause}
          label={isPaused ? 'Resume recording' : 'Pause recording'}
          onClick={isPaused ? recorderHost.resume : recorderHost.pause}
        />
      )}
      <button
        type="button"
        ref={stop}
        className={`${styles.stop} ${state === 'recording' && !saving ? styles.pulsing : ''}`}
        aria-label={saving ? 'Saving' : 'Stop and save'}
        disabled={!isRunning}
        onClick={() => void recorderHost.stopAndSave()}
      >
        {saving ? <SavingIndicator /> : <Icon of={Square} />}
      </button>
    </div>
  )
}

function desktopCaption({ state, saving }: Shown): string {
  if (saving) return 'Saving'
  if (state === 'paused') return 'Paused · Click stop to save · Esc to cancel'
  if (state === 'recording') return 'Click to stop · Esc to cancel'
  return state === 'requesting' ? 'Waiting for microphone access...' : 'Stopping...'
}

function mobileCaption({ state, saving }: Shown): string {
  if (saving) return 'Saving'
  if (state === 'paused') return 'Paused'
  if (state === 'recording') return 'Tap to stop'
  return state === 'requesting' ? 'Requesting access' : 'Stopping'
}

const DesktopVoiceRecorderCard = (shown: Shown) => (
  <>
    <header>
      <Icon of={Mic} />
      <h2>Voice memo</h2>
      <IconButton icon={X} label="Cancel (Esc)" disabled={shown.saving} onClick={() => void recorderHost.cancel()} />
    </header>
    <RecordingStatus {...shown} />
    <VoiceLevelBars active={shown.state === 'recording'} />
    <Controls {...shown} />
    <p>{desktopCaption(shown)}</p>
    <ProtectedDestination />
  </>
)

const MobileVoiceRecorderSheet = (shown: Shown) => (
  <>
    <i className={styles.grab} />
    <header>
      <IconButton icon={X} label="Cancel" disabled={shown.saving} onClick={() => void recorderHost.cancel()} />
      <RecordingStatus {...shown} />
    </header>
    <VoiceLevelBars active={shown.state === 'recording'} />
    <Controls {...shown} />
    <p>{mobileCaption(shown)}</p>
    <ProtectedDestination />
  </>
)

const Trouble = ({
  icon,
  title,
  text,
  children,
}: Record<'title' | 'text', string> & { icon: typeof Mic; children: ReactNode }) => (
  <div className={styles.trouble} role="alert">
    <span>
      <Icon of={icon} />
    </span>
    <h2>{title}</h2>
    <p>{text}</p>
    <footer>{children}</footer>
  </div>
)

const RecorderErrorView = ({ error }: { error: string | null }) => (
  <Trouble
    icon={MicOff}
    title="Microphone unavailable"
    text={error ?? 'We could not access your microphone. Check system permissions and try again.'}
  >
    <Button ref={useNextButton()} onClick={() => void recorderHost.cancel()}>
      Close
    </Button>
  </Trouble>
)

const UnsavedView = ({ error }: { error: string }) => (
  <Trouble icon={TriangleAlert} title="The recording is not saved yet" text={error}>
    <Button kind="plain" onClick={() => void recorderHost.discardUnsaved()}>
      Discard
    </Button>
    <Button onClick={() => void recorderHost.closeUnsaved()}>Later</Button>
    <Button kind="main" ref={useNextButton()} onClick={() => void recorderHost.tryAgain()}>
      Try again
    </Button>
  </Trouble>
)

function OpenRecorder() {
  const state = useStore(recorderHost.status, (status) => status.state)
  const error = useStore(recorderHost.status, (status) => status.error)
  const saving = useStore(recorderHost.store, ({ isSaving }) => isSaving)
  const unsaved = useStore(recorderHost.store, (host) => host.unsaved)
  const isMobile = useIsMobile()
  const [usesGraphicsCard] = useSetting('advanced.hardwareAcceleration')
  const drawing = usesGraphicsCard ? '' : styles.still

  const pause = useEffectEvent(() => {
    if (document.hidden) recorderHost.pauseWhileHidden()
  })
  useEffect(() => {
    recorderHost.open()
    document.addEventListener('visibilitychange', pause)
    return () => document.removeEventListener('visibilitychange', pause)
  }, [])

  const Layout = isMobile ? MobileVoiceRecorderSheet : DesktopVoiceRecorderCard
  const hasFailed = state === 'denied' || state === 'error'
  return (
    <Modal
      label="Voice memo"
      className={isMobile ? styles.sheet : styles.card}
      backdropClassName={`${isMobile ? styles.below : styles.above} ${drawing}`}
      blockEscape={saving}
      staysCardOnPhones
      onClose={() => void (unsaved ? recorderHost.closeUnsaved() : recorderHost.cancel())}
    >
      {unsaved && <UnsavedView error={unsaved.error} />}
      {!unsaved && hasFailed && <RecorderErrorView error={error} />}
      {!unsaved && !hasFailed && <Layout state={state} saving={saving} />}
    </Modal>
  )
}

/** Records a voice memo while the window's flag for it is on. */
export default function VoiceRecorder() {
  return uiStore((state) => state.voiceRecorderOpen) && <OpenRecorder />
}
