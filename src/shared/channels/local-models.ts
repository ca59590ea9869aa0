import { event, request } from './define.ts'

/** Speech to text, local suggestions and the AI-tool server. */
export const localModelsChannels = {
  whisperTranscribe: request<(...args: any[]) => unknown>()('whisper-transcribe'),
  whisperModelStatus: request<(...args: any[]) => unknown>()('whisper-model-status'),
  whisperModelDownload: request<(...args: any[]) => unknown>()('whisper-model-download'),
  whisperModelDelete: request<(...args: any[]) => unknown>()('whisper-model-delete'),
  localSuggestionModelStatus: request<(...args: any[]) => unknown>()('local-suggestion-model-status'),
  localSuggestionModelDownload: request<(...args: any[]) => unknown>()('local-suggestion-model-download'),
  localSuggestionModelSelect: request<(...args: any[]) => unknown>()('local-suggestion-model-select'),
  localSuggestionModelCancel: request<(...args: any[]) => unknown>()('local-suggestion-model-cancel'),
  localSuggestionModelDelete: request<(...args: any[]) => unknown>()('local-suggestion-model-delete'),
  localSuggestionModelWarmup: request<(...args: any[]) => unknown>()('local-suggestion-model-warmup'),
  localSuggestionRuntimeDownload: request<(...args: any[]) => unknown>()('local-suggestion-runtime-download'),
  localSuggestionGenerate: request<(...args: any[]) => unknown>()('local-suggestion-generate'),
  localSuggestionGenerationCancel: request<(...args: any[]) => unknown>()('local-suggestion-generation-cancel'),
  yorvMcpStatus: request<(...args: any[]) => unknown>()('yorv-mcp-status'),
  yorvMcpCopyToken: request<(...args: any[]) => unknown>()('yorv-mcp-copy-token'),
  yorvMcpRegenerateToken: request<(...args: any[]) => unknown>()('yorv-mcp-regenerate-token'),
  onWhisperDownloadProgress: event<{ tier: string; received: number; total: number }>()('whisper:download-progress'),
  onLocalSuggestionRuntimeProgress: event<unknown>()('local-suggestion:runtime-progress'),
  onLocalSuggestionDownloadProgress: event<unknown>()('local-suggestion:download-progress'),
  onLocalSuggestionPartial: event<{ requestId: string; suggestion: string; latencyMs: number }>()('local-suggestion:partial'),
}
