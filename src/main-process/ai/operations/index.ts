export {
  extractVoiceInsights,
  formatNote,
  LONGEST_SELECTION,
  refineTagsWithAI,
  summarizeNote,
  transformSelection,
  type VoiceInsights,
} from './note-operations.ts'
export { createCloudTranscription, type CloudTranscriptionRequest } from './transcription.ts'
