import { z } from 'zod'
import { parseIpcInput, type Page } from '../../channels/index.ts'
import type { Context } from '../context.ts'
import { assertAnswers } from '../files/index.ts'
import { findInFiles } from './find-in-files.ts'
import { type PathPortion, portionsOf } from './path-portions.ts'
import { SearchWorker } from './search-workers.ts'

// Compared as a whole: going through the entries would copy all paths of the vault.
const pathsSchema = z.custom<string[]>(
  (paths) => Array.isArray(paths) && paths.every((path) => typeof path === 'string'),
)

const findInFilesSchema = z.object({
  query: z.string(),
  useRegex: z.boolean(),
  caseSensitive: z.boolean(),
  filePaths: pathsSchema,
  pathList: z.number().optional(),
})

export function registerFindInFilesHandlers({
  channels,
  getVaultPath,
}: Pick<Context, 'channels' | 'getVaultPath'>): void {
  const running = new Map<AbortController, Page>()
  const lists = new WeakMap<Page, { id: number; portions: PathPortion[] }>()

  channels.handle('add-find-in-files-paths', (page, ...input) => {
    const [id, paths] = parseIpcInput(z.tuple([z.number(), pathsSchema]), input, 'add-find-in-files-paths')
    const list = lists.get(page)
    const portions = portionsOf(paths)
    if (list?.id === id) list.portions.push(...portions)
    else lists.set(page, { id, portions })
    SearchWorker.prepare()
  })

  channels.handle('find-in-files', async (page, input) => {
    const { pathList, filePaths, ...request } = parseIpcInput(findInFilesSchema, input, 'find-in-files')
    const list = lists.get(page)
    if (pathList !== undefined && list?.id !== pathList) throw new Error('The list of files to search was replaced')
    const portions = pathList === undefined ? portionsOf(filePaths) : list!.portions
    const vault = getVaultPath()
    if (vault) await assertAnswers(vault)
    const search = new AbortController()
    running.set(search, page)
    // Once the page has closed, nobody could cancel the search.
    const stopWatching = page.onGone(() => search.abort())
    try {
      return await findInFiles(request, portions, vault, search.signal)
    } finally {
      stopWatching()
      running.delete(search)
    }
  })

  channels.handle('cancel-find-in-files', (page) => {
    for (const [search, asker] of running) if (asker === page) search.abort()
  })
}
