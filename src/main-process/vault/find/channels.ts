import { z } from 'zod'
import { parseIpcInput, type Page } from '../../channels/index.ts'
import type { Context } from '../../start/context.ts'
import { findInFiles } from './find-in-files.ts'

const findInFilesSchema = z.object({
  query: z.string(),
  useRegex: z.boolean(),
  caseSensitive: z.boolean(),
  // Not entry by entry: that makes a copy, of a whole vault's paths.
  filePaths: z.custom<string[]>((paths) => Array.isArray(paths) && paths.every((path) => typeof path === 'string')),
})

export function registerFindInFilesHandlers({
  channels,
  getVaultPath,
}: Pick<Context, 'channels' | 'getVaultPath'>): void {
  const running = new Map<AbortController, Page>()

  channels.handle('find-in-files', async (page, input) => {
    const request = parseIpcInput(findInFilesSchema, input, 'find-in-files')
    const search = new AbortController()
    running.set(search, page)
    // Nobody could cancel it once the page has gone.
    const stopWatching = page.onGone(() => search.abort())
    try {
      return await findInFiles(request, getVaultPath(), search.signal)
    } finally {
      stopWatching()
      running.delete(search)
    }
  })

  channels.handle('cancel-find-in-files', (page) => {
    for (const [search, asker] of running) if (asker === page) search.abort()
  })
}
