import type { Context } from './context.ts'
import { registerWhisperIpc } from './speech/channels.ts'
import { createLocalTranscription } from './speech/transcribe.ts'
import { createLocalSuggestions } from './suggestions/index.ts'

/** Models that run on this computer. Their engines are programs of their own, started when they are needed. */
export function createLocalModelsSubject(context: Context) {
  const { transcribeLocally, stopTranscriptions } = createLocalTranscription(context)
  registerWhisperIpc({ ...context, transcribeLocally })
  const { stopLocalSuggestionsForQuit } = createLocalSuggestions(context)
  return {
    stop: { 'local transcriptions': stopTranscriptions, 'local suggestions': stopLocalSuggestionsForQuit },
  }
}
