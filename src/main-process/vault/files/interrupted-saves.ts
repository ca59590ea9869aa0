import { createHash, randomUUID } from 'node:crypto'
import { readdirSync, rmSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { stripLockedSuffix } from '#shared/paths/index.ts'

/** A save first writes a hidden file whose name ends like this. */
const SAVE_SUFFIX = '.yorv-save'

const OLD = 10 * 60_000

export const isSave = (name: string) => name.startsWith('.') && name.endsWith(SAVE_SUFFIX)

const markOf = (name: string) => createHash('sha256').update(stripLockedSuffix(name)).digest('hex').slice(0, 16)

/** Returns a new path for a save. If it replaces a file, its name begins with a mark of this file's name. */
export const nameSave = (path: string, replaces = false): string =>
  join(dirname(path), `.${replaces ? `${markOf(basename(path))}.` : ''}${randomUUID()}${SAVE_SUFFIX}`)

/**
 * Some network disks delete a file before they put the new one in its place. If they failed in between, the save has
 * the only text of the note.
 */
function isNoteGone(save: string): boolean {
  const mark = /^\.([\da-f]{16})\./.exec(basename(save))?.[1]
  return mark !== undefined && !readdirSync(dirname(save)).some((name) => markOf(name) === mark)
}

/**
 * Removes the files of interrupted saves, whose text may be encrypted in the vault by now. Nobody may be writing to the
 * folder meanwhile.
 */
export function removeInterruptedSaves(folder: string, recursive = false): void {
  for (const name of readdirSync(folder, { recursive, encoding: 'utf8' })) {
    const path = join(folder, name)
    if (isSave(basename(name)) && !isNoteGone(path)) rmSync(path, { force: true })
  }
}

/** Removes such a file when a listing finds it, unless its save may still be running. */
export function removeOldSave(path: string): void {
  if (!isSave(basename(path))) return
  try {
    if (statSync(path).mtimeMs < Date.now() - OLD && !isNoteGone(path)) rmSync(path)
  } catch {
    // The file does no harm.
  }
}
