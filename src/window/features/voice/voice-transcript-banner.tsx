import { Mic, MicOff, RotateCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { Button, Icon, Spinner } from '#core/ui/index.ts'
import { recordingStatusStore, uiController } from '#core/workspace/index.ts'
import { isTranscriptionSetupError } from '#core/workspace/recording-status-store.ts'
import type { NotePartProps, TitlePartProps } from '#editor/screen/note-parts.ts'
import { hasEmptyTranscript, readVoiceNoteMeta } from '#shared/notes/index.ts'
import { voiceController } from './voice-controller.ts'
import styles from './voice-transcript-banner.module.css'

/** Returns the recording of a note that was added last. */
function useRecordingOf(notePath: string) {
  const statuses = recordingStatusStore((state) => state.statusByRecordingId)
  const last = [...statuses].findLast(([, entry]) => entry.note?.path === notePath)
  return last && { id: last[0], ...last[1] }
}

function State({ path, isSilent }: { path: string; isSilent: boolean }) {
  const recording = useRecordingOf(path)
  const [isRetrying, setRetrying] = useState(false)
  useEffect(() => {
    let isGone = false
    voiceController.listRecordingsForNote(path).then(
      (rows) => !isGone && rows.length && recordingStatusStore.getState().hydrateFromRecords(rows),
      (error) => console.warn('[voice] the recordings of a note could not be listed', error),
    )
    return () => void (isGone = true)
  }, [path])
  if (recording?.status === 'complete' && isSilent)
    return (
      <span className={styles.banner} role="status" data-testid="voice-transcript-banner">
        <Icon of={MicOff} />
        No speech found
      </span>
    )
  if (!recording || recording.status === 'complete' || recording.status === 'skipped') return null

  const { id, status, error } = recording
  const isRunning = status === 'running' || isRetrying
  const needsSetup = !isRunning && isTranscriptionSetupError(error)
  const hasFailed = status === 'failed' && !isRunning
  async function retry() {
    setRetrying(true)
    await voiceController.retryTranscription(id).catch((reason) => console.warn('[voice] retry failed', reason))
    setRetrying(false)
  }
  const text = () => {
    if (isRunning) return 'Transcribing in background'
    if (hasFailed) return 'Transcription failed'
    return needsSetup ? 'Transcription setup needed' : 'Transcription queued'
  }
  return (
    <span
      className={`${styles.banner} ${hasFailed ? styles.failed : ''}`}
      role="status"
      aria-live="polite"
      data-testid="voice-transcript-banner"
      data-tip={(hasFailed && error) || 'Voice transcription continues in the background. You can keep using Yorv.'}
    >
      {isRunning ? <Spinner /> : <Icon of={Mic} />}
      {text()}
      {needsSetup && (
        <Button kind="plain" onClick={() => uiController.requestSettings('ai')}>
          Set up
        </Button>
      )}
      {hasFailed && (
        <Button kind="plain" icon={RotateCw} onClick={() => void retry()}>
          Retry
        </Button>
      )}
    </span>
  )
}

function OfVoiceNote({ editor, path }: NotePartProps) {
  const isVoiceNote = useStore(editor.shown, (note) => note.path === path && readVoiceNoteMeta(note.text) !== null)
  const isSilent = useStore(editor.shown, (note) => hasEmptyTranscript(note.text))
  return isVoiceNote && <State key={path} path={path} isSilent={isSilent} />
}

/** Shows the progress of a voice note's transcript until it is complete. */
export default function VoiceTranscriptBanner({ editor, path }: TitlePartProps) {
  return editor && <OfVoiceNote editor={editor} path={path} />
}
