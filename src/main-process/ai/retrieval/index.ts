export { createRetrieval, type AskBrainRetrieval, type EarlierAnswer, type RetrievedNote } from './retrieve-notes.ts'
export { normalizeAskBrainScope, type NormalizedScope } from './scope.ts'
