import type { IndexDatabase } from '../database/index.ts'
import { recursiveScan } from '../indexing/index.ts'
import { keepTurnShort, withLockedFileAccess } from '../vault/files/index.ts'

const ROWS_AT_ONCE = 1000
const FOLDER = 'folder'

interface Given {
  vault: string
  excludedNames: readonly string[]
  index: IndexDatabase
  folders: Iterable<string>
  /** Looks at the path of a file or folder, and reports what has changed there. */
  look(path: string): void
}

/** When each file was changed that the index knows. Read in parts, since a long read would hold up every write. */
async function readTimes(index: IndexDatabase): Promise<Map<string, unknown>> {
  const next = index
    .getDb()
    .prepare<[after: string], { path: string; modified: number | null }>(
      `SELECT path, modified FROM notes WHERE path > ? ORDER BY path LIMIT ${ROWS_AT_ONCE}`,
    )
  const times = new Map<string, unknown>()
  for (let rows = next.all(''); rows.length > 0; rows = next.all(rows.at(-1)!.path)) {
    for (const { path, modified } of rows) times.set(path, modified)
    await keepTurnShort()
  }
  return times
}

/** Lists a vault on a network disk, which doesn't report what other machines change, and compares it with the index. */
export async function findUnreported({ vault, excludedNames, index, folders, look }: Given): Promise<void> {
  const known = await readTimes(index)
  for (const folder of folders) known.set(folder, FOLDER)
  const list = () =>
    recursiveScan(
      vault,
      (entries) => {
        for (const { path, isDirectory, modified } of entries) {
          if (known.get(path) !== (isDirectory ? FOLDER : +modified)) look(path)
          known.delete(path)
        }
      },
      excludedNames,
    )
  await withLockedFileAccess([vault], list, { exclusive: false })
  for (const path of known.keys()) {
    look(path)
    await keepTurnShort()
  }
}
