export type { LocalTranscription, LocalTranscriptionRequest } from './speech/transcribe.ts'
export { createLocalModelsSubject } from './subject.ts'
