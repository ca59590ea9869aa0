export { ASK_BRAIN_SYSTEM_PROMPT, ASK_BRAIN_TOOLS_SYSTEM_PROMPT } from './ask-brain-prompts.ts'
export {
  formatMessage,
  selectionTransformMessage,
  summaryMessage,
  tagRefinementMessage,
  voiceInsightsMessage,
} from './messages.ts'
export {
  NOTE_FORMAT_PROMPT,
  NOTE_SUMMARY_PROMPT,
  SELECTION_TRANSFORM_INSTRUCTIONS,
  SELECTION_TRANSFORM_PROMPT,
  TAG_REFINEMENT_PROMPT,
  VOICE_INSIGHTS_PROMPT,
} from './note-prompts.ts'
