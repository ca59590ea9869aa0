export {
  askBrainController,
  createAskBrainController,
  type AskBrainController,
  type AskBrainPort,
  type AskBrainResult,
  type AskBrainScope,
  type AskBrainStreamChunk,
  type AskBrainTurn,
} from './ask-brain-controller.ts'
export {
  askBrainChats,
  chatTitleOf,
  type AskBrainChat,
  type AskBrainChatEntry,
  type AskBrainMessage,
  type AskBrainSession,
  type AskBrainSource,
  type LoadedAskBrainSession,
} from './chats.ts'
export { renderAskBrainAnswer } from './render-answer.ts'
