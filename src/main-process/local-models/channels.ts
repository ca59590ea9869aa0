import type { Context } from '../start/context.ts'

const NOT_AVAILABLE = { success: false, error: 'Local models are not available in this version.' } as const

/** Stands where local suggestions will: nothing is installed and nothing runs. */
export function registerLocalModelHandlers({ channels }: Pick<Context, 'channels'>): void {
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
