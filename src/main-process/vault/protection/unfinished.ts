import { dirname } from 'node:path'
import { PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths/index.ts'
import { hasProtectedFolderManifest } from './format.ts'
import { isFolder, listOpenFiles } from './locate.ts'
import { severalAtOnce } from './several-at-once.ts'
import type { ChangingFiles, PathMove } from './types.ts'

// Only the password has the key. So what the program was protecting when it was killed is undone as long as all texts
// are still there, and finished once each has its sealed copy.

/** The index forgets the texts of many notes together, so the next files go while it does. */
export const DELETED_AT_ONCE = 500

interface Unfinished {
  /** The note or folder. */
  root: string
  moves: (PathMove & { changeToken?: string })[]
  /** From here on the open texts go. */
  isSealed: boolean
}

export const noteUnfinished = (files: ChangingFiles, { root, moves, isSealed }: Unfinished): Promise<void> =>
  files.unfinished.write(
    root,
    Buffer.from(
      JSON.stringify({ root, isSealed, moves: moves.map(({ from, to, changeToken }) => ({ from, to, changeToken })) }),
    ),
  )

/** Returns whether nothing is left for the next time the folder is unlocked. */
async function settle(files: ChangingFiles, { root, moves, isSealed }: Unfinished): Promise<boolean> {
  const isProtectedFolder = (await isFolder(files, root)) && (await hasProtectedFolderManifest(files, root))
  if (!isSealed) return undo(files, root, moves, isProtectedFolder)
  await severalAtOnce(moves, DELETED_AT_ONCE, async (move) => {
    // An open text that has changed since stays: only the key could seal it.
    if (await files.exists(move.to)) await files.deleteOriginal(move, move.changeToken)
  })
  return !isProtectedFolder || (await listOpenFiles(root)).length === 0
}

/** One copy that can't be deleted must not keep the other notes locked: it alone waits for the next start. */
async function undo(
  files: ChangingFiles,
  root: string,
  moves: readonly PathMove[],
  isProtectedFolder: boolean,
): Promise<boolean> {
  let isNeeded = false
  const failures: unknown[] = []
  await severalAtOnce(moves, DELETED_AT_ONCE, async ({ from, to }) => {
    if (!(await files.exists(to))) return
    if (await files.exists(from)) await files.deleteFile(to).catch((error) => failures.push(error))
    else isNeeded = true
  })
  if (isProtectedFolder && !isNeeded) await files.deleteFile(`${root}/${PROTECTED_FOLDER_MANIFEST_NAME}`)
  if (failures.length > 0) throw failures[0]
  return !isProtectedFolder || !isNeeded
}

/**
 * Ends what was being protected when an earlier run of the program was interrupted, or when the disk refused to go on or
 * back. Answers what is as it was before. With a path, only this item is meant.
 */
export async function settleUnfinished(files: ChangingFiles, only?: string): Promise<string[]> {
  const undone: string[] = []
  if (only && !files.unfinished.has(only)) return undone
  for (const stored of await files.unfinished.all()) {
    const unfinished = JSON.parse(stored) as Unfinished
    if (only && unfinished.root !== only) continue
    try {
      // A disk that is not there today may be there next time.
      if (!(await files.exists(dirname(unfinished.root)))) continue
      if (!(await settle(files, unfinished))) continue
      await files.unfinished.remove(unfinished.root)
      if (!unfinished.isSealed) undone.push(unfinished.root)
    } catch (error) {
      console.error('[protected-files] an interrupted protection could not be ended:', error)
    }
  }
  return undone
}
