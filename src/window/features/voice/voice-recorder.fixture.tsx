import { uiStore } from '#core/workspace/index.ts'
import VoiceRecorder from './voice-recorder.tsx'

/** The recorder with what opens it, and with the messages of the workspace. */
export default function WithRecorder() {
  const toast = uiStore((state) => state.toast)
  return (
    <>
      <button type="button" onClick={uiStore.getState().openVoiceRecorder}>
        Record
      </button>
      <p>{toast?.message}</p>
      {toast?.action && (
        <button type="button" onClick={toast.action.onPress}>
          {toast.action.label}
        </button>
      )}
      <VoiceRecorder />
    </>
  )
}
