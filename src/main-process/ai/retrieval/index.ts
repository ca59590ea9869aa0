export { createRetrieval, type AskBrainRetrieval, type RetrievedNote } from './retrieve-notes.ts'
export { normalizeAskBrainScope } from './scope.ts'
