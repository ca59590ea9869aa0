export type {
  AskBrainBlockedReason,
  AskBrainResult,
  AskBrainScope,
  AskBrainSource,
  AskBrainStreamChunk,
  AskBrainStreamEvent,
  AskBrainTurn,
} from '#shared/channels/ask-brain.ts'
export {
  askBrainController,
  createAskBrainController,
  type AskBrainController,
  type AskBrainPort,
} from './ask-brain-controller.ts'
export { answerForNote, chatTitleOf, describeCut, type AskBrainChatEntry, type AskBrainMessage } from './chats.ts'
