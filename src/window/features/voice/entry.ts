import { openOverlay, overlays } from '#core/registry/overlays.ts'
import { registerWindowService } from '#core/registry/window-services.ts'
import { recordingStatusStore } from '#core/workspace/index.ts'

declare module '#core/registry/overlays.ts' {
  interface Overlays {
    'voice-transcriptions': object
  }
}

overlays.add({ id: 'voice-transcriptions', load: () => import('./voice-transcription-badge.tsx') })
registerWindowService(() => {
  const show = () => {
    if (recordingStatusStore.getState().statusByRecordingId.size) openOverlay('voice-transcriptions')
  }
  show()
  return recordingStatusStore.subscribe(show)
})
