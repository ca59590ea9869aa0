import { Mic } from 'lucide-react'
import { registerCommand } from '#core/registry/commands.ts'
import { openOverlay, overlays } from '#core/registry/overlays.ts'
import { registerWindowService } from '#core/registry/window-services.ts'
import { recordingStatusStore, uiStore } from '#core/workspace/index.ts'
import { noteParts } from '#editor/screen/note-parts.ts'
import { isMarkdownNotePath, stripLockedSuffix } from '#shared/paths/index.ts'

declare module '#core/registry/overlays.ts' {
  interface Overlays {
    'voice-recorder': object
    'voice-transcriptions': object
  }
}

overlays.add({ id: 'voice-recorder', load: () => import('./voice-recorder.tsx') })
overlays.add({ id: 'voice-transcriptions', load: () => import('./voice-transcription-badge.tsx') })
noteParts.title.add({
  id: 'voice-transcript',
  place: 'after',
  suits: (path) => isMarkdownNotePath(stripLockedSuffix(path)),
  load: () => import('./voice-transcript-banner.tsx'),
})

registerCommand({
  id: 'record-voice',
  title: 'Record Voice Note',
  description: 'Record audio and transcribe it into a note',
  icon: Mic,
  keywords: ['voice memo', 'audio', 'dictate', 'microphone'],
  category: 'file',
  shortcut: 'shortcuts.voice',
  menu: { label: 'Voice', action: 'voice' },
  run: () => uiStore.getState().openVoiceRecorder(),
})

// Loaded when it is first wanted; from then on it shows itself.
registerWindowService(() =>
  uiStore.subscribe(({ voiceRecorderOpen }, before) => {
    if (voiceRecorderOpen && !before.voiceRecorderOpen) openOverlay('voice-recorder')
  }),
)
registerWindowService(() => {
  const show = () => {
    if (recordingStatusStore.getState().statusByRecordingId.size) openOverlay('voice-transcriptions')
  }
  show()
  return recordingStatusStore.subscribe(show)
})
registerWindowService(async () => {
  const { voiceController } = await import('./voice-controller.ts')
  voiceController.startTranscriptionWorker()
  return voiceController.stopTranscriptionWorker
})
