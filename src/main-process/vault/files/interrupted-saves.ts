import { readdirSync, rmSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'

/** Ends the names of the hidden files in which saves begin. */
export const SAVE_SUFFIX = '.yorv-save'

const OLD = 10 * 60_000

export const isSave = (name: string) => name.startsWith('.') && name.endsWith(SAVE_SUFFIX)

/** Removes what a crash has left of saves, which may hold text that is encrypted now. For folders without writers. */
export function removeInterruptedSaves(folder: string, recursive = false): void {
  for (const name of readdirSync(folder, { recursive, encoding: 'utf8' })) {
    if (isSave(basename(name))) rmSync(join(folder, name), { force: true })
  }
}

/** The same for a file that a listing comes by, unless its save may still be under way. */
export function removeOldSave(path: string): void {
  if (!isSave(basename(path))) return
  try {
    if (statSync(path).mtimeMs < Date.now() - OLD) rmSync(path)
  } catch {
    // It is in nobody's way.
  }
}
