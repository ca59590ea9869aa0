import type { Context } from './context.ts'

/** Small channels that belong to nobody else. */
export function registerStartHandlers({ channels, desktop, attribution }: Context) {
  channels.handle('get-acquisition-context', attribution.getContext)
  channels.handle('mark-acquisition-first-open-emitted', (_page, eventId) => attribution.markFirstOpenEmitted(eventId))
  channels.handle('clipboard-read-text', () => desktop.clipboard.readText().catch(() => ''))
  channels.handle('clipboard-write-text', async (_page, text) => {
    await desktop.clipboard.writeText(String(text))
    return true as const
  })
}
