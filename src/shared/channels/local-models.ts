import type { IpcResult } from '../result.ts'
import { event, request } from './define.ts'

export type WhisperTier = 'tiny' | 'base' | 'small' | 'medium'
export type SuggestionTier = 'mini' | 'standard'

const WAV_BYTES_PER_MS = 32

/** The longest that a WAV file of this size may take to transcribe: large models take several times its duration. */
export const whisperTimeoutMs = (wavSize: number): number =>
  Math.max(600_000, Math.ceil((10 * wavSize) / WAV_BYTES_PER_MS))

/** The error of a transcription that ended with the program or its page. The recording is taken up again. */
export const TRANSCRIPTION_INTERRUPTED = 'interrupted'

export interface WhisperInput {
  /** A WAV file with one channel of 16 kHz. */
  wavBytes: ArrayBuffer | Uint8Array
  /** A code such as "fr"; left out, the model finds out. */
  language?: string
  /** Left out, it is the one of the settings. */
  tier?: WhisperTier
}

export interface WhisperModelStatus {
  success: boolean
  /** Tiers whose model is downloaded. */
  downloaded: WhisperTier[]
  modelsDir: string
  /** Whether this installation includes the speech-to-text program. */
  binaryPresent: boolean
}

export interface HardwareSupportStatus {
  available: boolean
  backend: 'cuda' | 'vulkan' | null
  state: 'downloading' | 'ready' | 'not-downloaded'
  sizeBytes: number
  error?: string
}

export interface LocalSuggestionModelStatus {
  success: boolean
  state: 'ready' | 'downloading' | 'not-downloaded'
  selectedTier: SuggestionTier | null
  downloadingTier: SuggestionTier | null
  /** The selected model, or the default one. */
  modelId: string
  sizeBytes: number
  models: {
    tier: SuggestionTier
    label: string
    description: string
    telemetryId: string
    modelId: string
    weightFile: string
    sizeBytes: number
    installed: boolean
  }[]
  /** Undefined without hardware support. */
  runtime?: HardwareSupportStatus
  error?: string
}

export interface SuggestionDownloadProgress {
  tier: SuggestionTier
  /** The file that is being downloaded, or the current step. */
  file: string
  received: number
  total: number
  percent: number
}

export interface SuggestionInput {
  /** Names the request in its partial answers, and to cancel it. */
  requestId: string
  notePath: string
  prefix: string
  suffix: string
}

export type SuggestionResult = IpcResult<{
  suggestion?: string
  cancelled?: boolean
  latencyMs?: number
  firstTokenLatencyMs?: number
}>

export interface McpStatus {
  state: 'disabled' | 'starting' | 'running' | 'error'
  port: number
  endpoint: string
  /** Whether the system's keystore can seal the access token now. */
  keychainAvailable: boolean
  error?: string
}

/** Speech to text, local suggestions and the AI-tool server. */
export const localModelsChannels = {
  whisperTranscribe:
    request<(recording: WhisperInput) => IpcResult<{ text: string; tier: WhisperTier }>>()('whisper-transcribe'),
  whisperModelStatus: request<() => WhisperModelStatus>()('whisper-model-status'),
  whisperModelDownload: request<(model: { tier: WhisperTier }) => IpcResult>()('whisper-model-download'),
  whisperModelDelete: request<(model: { tier: WhisperTier }) => IpcResult>()('whisper-model-delete'),
  localSuggestionModelStatus: request<() => LocalSuggestionModelStatus>()('local-suggestion-model-status'),
  localSuggestionModelDownload: request<(model: { tier: SuggestionTier }) => IpcResult>()(
    'local-suggestion-model-download',
  ),
  localSuggestionModelSelect: request<(model: { tier: SuggestionTier }) => IpcResult>()(
    'local-suggestion-model-select',
  ),
  localSuggestionModelCancel: request<() => IpcResult>()('local-suggestion-model-cancel'),
  localSuggestionModelDelete: request<() => IpcResult>()('local-suggestion-model-delete'),
  localSuggestionModelWarmup: request<() => IpcResult<{ latencyMs: number }>>()('local-suggestion-model-warmup'),
  localSuggestionRuntimeDownload: request<() => IpcResult>()('local-suggestion-runtime-download'),
  localSuggestionGenerate: request<(input: SuggestionInput) => SuggestionResult>()('local-suggestion-generate'),
  localSuggestionGenerationCancel: request<(generation: { requestId: string }) => IpcResult>()(
    'local-suggestion-generation-cancel',
  ),
  yorvMcpStatus: request<() => McpStatus>()('yorv-mcp-status'),
  yorvMcpCopyToken: request<() => IpcResult>()('yorv-mcp-copy-token'),
  yorvMcpRegenerateToken: request<() => IpcResult>()('yorv-mcp-regenerate-token'),
  onWhisperDownloadProgress: event<{ tier: WhisperTier; received: number; total: number }>()(
    'whisper:download-progress',
  ),
  onLocalSuggestionRuntimeProgress: event<Omit<SuggestionDownloadProgress, 'tier'> & { finished?: boolean }>()(
    'local-suggestion:runtime-progress',
  ),
  onLocalSuggestionDownloadProgress: event<SuggestionDownloadProgress>()('local-suggestion:download-progress'),
  onLocalSuggestionPartial: event<{ requestId: string; suggestion: string; latencyMs: number }>()(
    'local-suggestion:partial',
  ),
}
