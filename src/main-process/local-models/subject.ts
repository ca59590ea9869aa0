import type { Context } from '../start/context.ts'
import { registerLocalModelHandlers } from './channels.ts'
import { registerWhisperIpc } from './speech/channels.ts'
import { createLocalTranscription } from './speech/transcribe.ts'

/** Models that run on this computer. Their engines are programs of their own, started when they are needed. */
export function createLocalModelsSubject(context: Context) {
  const { transcribeLocally, stopTranscriptions } = createLocalTranscription(context)
  registerWhisperIpc({ ...context, transcribeLocally })
  registerLocalModelHandlers(context)
  return { transcribeLocally, stop: { 'local transcriptions': stopTranscriptions } }
}
