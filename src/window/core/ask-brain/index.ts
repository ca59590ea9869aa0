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
export {
  askBrainChatRepository,
  chatTitleOf,
  type AskBrainChat,
  type AskBrainChatEntry,
  type AskBrainMessage,
  type AskBrainSession,
  type LoadedAskBrainSession,
} from './chats.ts'
export { renderAskBrainAnswer } from './render-answer.ts'
