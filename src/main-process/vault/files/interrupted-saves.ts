import { readdirSync, rmSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'

/** A save first writes a hidden file whose name ends like this. */
export const SAVE_SUFFIX = '.yorv-save'

const OLD = 10 * 60_000

export const isSave = (name: string) => name.startsWith('.') && name.endsWith(SAVE_SUFFIX)

/**
 * Removes the files of interrupted saves, whose text may be encrypted in the vault by now. Nobody may be writing to the
 * folder meanwhile.
 */
export function removeInterruptedSaves(folder: string, recursive = false): void {
  for (const name of readdirSync(folder, { recursive, encoding: 'utf8' })) {
    if (isSave(basename(name))) rmSync(join(folder, name), { force: true })
  }
}

/** Removes such a file when a listing finds it, unless its save may still be running. */
export function removeOldSave(path: string): void {
  if (!isSave(basename(path))) return
  try {
    if (statSync(path).mtimeMs < Date.now() - OLD) rmSync(path)
  } catch {
    // The file does no harm.
  }
}
