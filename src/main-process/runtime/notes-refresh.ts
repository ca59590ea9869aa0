import { dirname } from 'node:path'
import { UPSERT_NOTE, upsertNoteParams } from '#shared/database/index.ts'
import { isVaultContentFile, pathBaseName } from '#shared/paths/index.ts'
import { computeNoteBucket } from '../database/note-bucket.ts'
import { readFileTimes } from '../indexing/index.ts'
import { createRootFileAccess, runOwnedFileWork } from '../vault/files/index.ts'
import type { Context } from './context.ts'

const MOST_RECORDS = 10_000
const NOTE_SUFFIX = /(?:\.excalidraw\.md|\.excalidraw|\.brain|\.md|\.markdown)$/i

/** Links, for which confined access throws, are skipped as well, so that the other files still get their rows. */
function nullIfMissing(error: NodeJS.ErrnoException): null {
  if (['ENOENT', 'ENOTDIR', 'vault_path_escape'].includes(error.code!)) return null
  throw error
}

/** Updates the rows of files that a window has found on disk. */
export function registerNotesRefresh({
  channels,
  getVaultPath,
  assertInsideVault,
  getDb,
}: Pick<Context, 'channels' | 'getVaultPath' | 'assertInsideVault' | 'getDb'>) {
  channels.handle('runtime:notes:refresh', async (_page, given) => {
    const vault = getVaultPath()
    if (!vault || !Array.isArray(given) || given.length > MOST_RECORDS) throw new Error('invalid-note-refresh')
    const paths = given.map(({ path }) => path)
    for (const path of paths) assertInsideVault(path, vault)

    const isStillOpen = () => {
      if (getVaultPath() !== vault) throw new Error('note-root-changed')
    }
    await runOwnedFileWork(
      vault,
      async (files) => {
        // No result is used before all files are checked, so one check of the root before and after them is enough, and
        // one of each folder: whether a link leads to it takes longer to find out than all else.
        const unchecked = createRootFileAccess(vault, undefined, 'owned')
        const folders = new Map<string, boolean>()
        const inCheckedFolders: string[] = []
        for (const path of paths) {
          if (!isVaultContentFile(path)) continue
          const folder = dirname(path)
          if (!folders.has(folder)) folders.set(folder, (await unchecked.stat(folder).catch(nullIfMissing)) !== null)
          if (folders.get(folder)) inCheckedFolders.push(path)
        }
        const times = await readFileTimes(inCheckedFolders)
        const statements = inCheckedFolders.flatMap((path, at) => {
          if (!times[at]) return []
          const note = { path, title: pathBaseName(path).replace(NOTE_SUFFIX, ''), ...times[at] }
          return [{ sql: UPSERT_NOTE, params: upsertNoteParams(note, computeNoteBucket(note)) }]
        })
        await files.stat(vault)
        if (statements.length) await getDb().runBatch(statements)
      },
      isStillOpen,
    )
  })
}
