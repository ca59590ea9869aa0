import { join } from 'node:path'
import type { Context } from '../start/context.ts'

const NOT_AVAILABLE = { success: false, error: 'Local models are not available in this version.' } as const

/** Stands where speech to text and local suggestions will: nothing is installed and nothing runs. */
export function registerLocalModelHandlers({
  channels,
  platformDataFolder,
}: Pick<Context, 'channels' | 'platformDataFolder'>): void {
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
}
