import type { RuntimeDatabase } from '#core/runtime/index.ts'
import { isMarkdownNotePath, noteBaseName } from '#shared/paths/index.ts'
import type { VaultFile } from './file-index.ts'

export interface VaultIndexPorts {
  db: Pick<RuntimeDatabase, 'query'>
  refreshNoteRecords(records: { path: string }[]): Promise<void>
  /** The main process reads the text itself. */
  indexNote(path: string, title: string): Promise<unknown>
}

/** One request may name only so many notes. */
const slice = 500
/** Each is answered at once, so many may be on their way. */
const workers = 64
/** Reading the rows of a large vault at once would hold up the main process. */
const rowsAtOnce = 10_000

interface IndexedRow {
  id: number
  path: string
  modified: number
  indexed_modified: number | null
}

/** Hands over the notes that are new or were changed while Yorv was closed; stops when the vault is no longer open. */
export async function indexVault(ports: VaultIndexPorts, files: VaultFile[], isOpen: () => boolean): Promise<number> {
  const known = new Map<string, IndexedRow>()
  for (let last = 0, count = rowsAtOnce; count === rowsAtOnce; ) {
    const rows = await ports.db.query<IndexedRow>(
      'SELECT rowid AS id, path, modified, indexed_modified FROM notes WHERE rowid > ? ORDER BY rowid LIMIT ?',
      [last, rowsAtOnce],
    )
    for (const row of rows) known.set(row.path, row)
    last = rows.at(-1)?.id ?? last
    count = rows.length
  }
  const stale = files.filter((file) => !file.isDirectory && known.get(file.path)?.modified !== file.modified)
  for (let at = 0; at < stale.length && isOpen(); at += slice)
    await ports.refreshNoteRecords(stale.slice(at, at + slice).map(({ path }) => ({ path })))

  const queue = files.filter((file) => isMarkdownNotePath(file.path) && known.get(file.path)?.indexed_modified !== file.modified)
  let next = 0
  const work = async () => {
    for (let file = queue[next++]; file && isOpen(); file = queue[next++]) await ports.indexNote(file.path, noteBaseName(file.path))
  }
  await Promise.all(Array.from({ length: workers }, work))
  return queue.length
}
