import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { FindInFilesRequest, FindInFilesResult } from '#shared/channels/search.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import type { ChannelRegistry, Page } from '../../channels/index.ts'
import { registerFindInFilesHandlers } from './channels.ts'

test('a long list comes in pieces and serves many searches, of the page that sent it', async () => {
  const vault = tempFolder()
  const filePaths = ['one', 'two'].map((text) => join(vault, `${text}.md`))
  for (const path of filePaths) writeFileSync(path, `${path}\n`)
  const handlers = new Map<string, (page: Page, ...args: unknown[]) => unknown>()
  const channels = { handle: handlers.set.bind(handlers), listen() {} } as unknown as ChannelRegistry
  registerFindInFilesHandlers({ channels: channels as never, getVaultPath: () => vault })
  const [page, other] = [0, 1].map(() => ({ onGone: () => () => {} }) as unknown as Page)
  const find = async (asker: Page, pathList: number) => {
    const request: FindInFilesRequest = { query: '.md', useRegex: false, caseSensitive: true, filePaths: [], pathList }
    return ((await handlers.get('find-in-files')!(asker, request)) as FindInFilesResult).totalFiles
  }
  const add = (id: number, paths: string[]) => handlers.get('add-find-in-files-paths')!(page!, id, paths)

  for (const path of filePaths) add(1, [path])
  expect([await find(page!, 1), await find(page!, 1)]).toEqual([2, 2])
  await expect(find(other!, 1)).rejects.toThrow('replaced')
  add(2, filePaths.slice(1))
  expect(await find(page!, 2)).toBe(1)
  await expect(find(page!, 1)).rejects.toThrow('replaced')
})
