export {
  classifyAIError,
  CutAnswerError,
  describeCut,
  isEndedRequest,
  isSetupError,
  isUnknownModel,
  ManagedAIError,
  OllamaError,
  type AIErrorType,
} from './ai-error.ts'
export { byokChatCompletion, byokChatStream, byokToolCall } from './byok.ts'
export { createAIChatClient } from './chat-client.ts'
export { assertBreakerAllows, breakerKey, recordBreakerFailure, recordBreakerSuccess } from './circuit-breaker.ts'
export { endWhenSilent } from './end-when-silent.ts'
export { parseModelJson } from './model-json.ts'
export { askAboutOtherUsers } from './other-users.ts'
export {
  estimateTokens,
  isLocalModel,
  LETTERS_PER_TOKEN,
  listOllamaModels,
  readOllamaContext,
  type OllamaModels,
} from './ollama.ts'
export { streamWithoutThinking } from './thinking.ts'
export type * from './types.ts'
export { findWrittenCall } from './written-call.ts'
