import type { FileApi } from '../vault/files/index.ts'

/**
 * Hands a note's text and modification time (ms) to the consumer. A note that changes while it is read fails instead
 * of being indexed half old, half new; folders, links and missing files are passed over.
 */
export async function readNoteForIndexing(
  files: Pick<FileApi, 'exists' | 'stat' | 'readFile'>,
  path: string,
  consume: (text: string, modified: number) => void | Promise<void>,
): Promise<void> {
  if (!(await files.exists(path))) return
  const before = await files.stat(path)
  if (before.isDirectory || before.isSymbolicLink) return
  const text = await files.readFile(path)
  const after = await files.stat(path)
  const unchanged =
    !after.isDirectory &&
    !after.isSymbolicLink &&
    after.size === before.size &&
    after.modified.getTime() === before.modified.getTime()
  if (!unchanged) throw new Error('note-changed-during-index-read')
  await consume(text, before.modified.getTime())
}
