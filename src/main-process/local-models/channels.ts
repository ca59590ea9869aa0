import { join } from 'node:path'
import type { Context } from '../start/context.ts'

const NOT_AVAILABLE = { success: false, error: 'Local models are not available in this version.' } as const
const NO_SERVER = { success: false, error: 'The local AI-tool server is not available in this version.' } as const
const DEFAULT_PORT = 43123

/** Stands where speech to text, local suggestions and the AI-tool server will: nothing is installed and nothing runs. */
export function registerLocalModelHandlers({
  channels,
  desktop,
  getSetting,
  platformDataFolder,
}: Pick<Context, 'channels' | 'desktop' | 'getSetting' | 'platformDataFolder'>): void {
  channels.handle('whisper-transcribe', () => ({ success: false, error: 'binary_missing' }))
  channels.handle('whisper-model-status', () => ({
    success: true,
    downloaded: [],
    modelsDir: join(platformDataFolder, 'whisper', 'models'),
    binaryPresent: false,
  }))
  channels.handle('whisper-model-download', () => NOT_AVAILABLE)
  channels.handle('whisper-model-delete', () => NOT_AVAILABLE)

  channels.handle('local-suggestion-model-status', () => ({
    success: true,
    state: 'not-downloaded',
    selectedTier: null,
    downloadingTier: null,
    models: [
      { tier: 'mini', installed: false },
      { tier: 'standard', installed: false },
    ],
  }))
  for (const channel of [
    'local-suggestion-model-download',
    'local-suggestion-model-select',
    'local-suggestion-model-delete',
    'local-suggestion-model-warmup',
    'local-suggestion-runtime-download',
    'local-suggestion-generate',
  ] as const) {
    channels.handle(channel, () => NOT_AVAILABLE)
  }
  channels.handle('local-suggestion-model-cancel', () => ({ success: true }))
  channels.handle('local-suggestion-generation-cancel', () => ({ success: true }))

  channels.handle('yorv-mcp-status', () => {
    const port = getSetting('advanced.mcpServerPort', DEFAULT_PORT)
    const endpoint = `http://127.0.0.1:${port}/mcp`
    return { state: 'disabled', port, endpoint, keychainAvailable: desktop.keystore.available() }
  })
  channels.handle('yorv-mcp-copy-token', () => NO_SERVER)
  channels.handle('yorv-mcp-regenerate-token', () => NO_SERVER)
}
