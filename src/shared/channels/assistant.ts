import { event, request } from './define.ts'

/** Index, search and assistant. */
export const assistantChannels = {
  indexNoteContent: request<(path: string, title: string, content: string) => boolean>()('index-note-content'),
  getIndexQueueLength: request<() => number>()('get-index-queue-length'),
  resetAIData: request<() => boolean>()('reset-ai-data'),
  semanticSearch: request<(...args: any[]) => unknown>()('semantic-search'),
  getSimilarNotes: request<(...args: any[]) => unknown>()('get-similar-notes'),
  getEmbeddingStatus: request<(...args: any[]) => unknown>()('get-embedding-status'),
  removeEmbeddings: request<(path: string) => true>()('remove-embeddings'),
  lookupUrlMetadata: request<(...args: any[]) => unknown>()('lookup-url-metadata'),
  getCachedNoteSummary: request<(...args: any[]) => unknown>()('get-cached-note-summary'),
  summarizeNote: request<(...args: any[]) => unknown>()('summarize-note'),
  formatNote: request<(...args: any[]) => unknown>()('format-note'),
  transformSelection: request<(...args: any[]) => unknown>()('transform-selection'),
  getAIQuotaSnapshot: request<(...args: any[]) => unknown>()('get-ai-quota-snapshot'),
  askBrainStream: request<
    (question: string, scope?: unknown, history?: unknown[]) => unknown,
    (question: string, scope: unknown, history: unknown[]) => unknown
  >()('ask-brain-stream', (question, scope, history) => [question, scope ?? null, history ?? []]),
  ollamaListModels: request<(...args: any[]) => unknown>()('ollama-list-models'),
  onAskBrainStreamChunk: event<unknown>()('ai:stream-chunk'),
  onAITelemetry: event<{ eventName: string; properties: Record<string, unknown> }>()('ai:telemetry'),
}
