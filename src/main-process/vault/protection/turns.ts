import { existsSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { LOCKED_FILE_SUFFIX } from '#shared/paths/index.ts'
import { endCopies, PathLockCoordinator, whileChanging } from '../files/index.ts'
import { absolute, isProtectedPath, plaintextPathFor } from './locate.ts'

// The files' own locks last for one file. These last for all that is done with an item, and nothing that has one of them
// may ask for another. Saves and new notes need none: a folder's keys are deleted under the lock of their path, and only if
// no file needs them.

/** In milliseconds. */
export const LONGEST_LEAVE = 5000

const turns = new PathLockCoordinator()

/** Protects, locks, unlocks or opens an item for good. It waits for files that are on their way into, out of or within it. */
export const changeProtection = <Result>(path: string, work: () => Promise<Result>): Promise<Result> =>
  turns.run([absolute(path)], () => whileChanging(absolute(path), work))

/** In milliseconds. Deleting what was copied of a film takes this long on a slow disk. */
const LONGEST_CLEANING = 2000

/**
 * Called before the program ends. It waits for the files that are on their way now, and lets no other one begin. A large
 * one that takes longer is given up, so that no part of it stays in the vault.
 */
export async function endTurns(): Promise<void> {
  const areOver = turns.acquire(['/'])
  await Promise.race([areOver, delay(LONGEST_LEAVE, undefined, { ref: false })])
  endCopies()
  await Promise.race([areOver, delay(LONGEST_CLEANING, undefined, { ref: false })])
}

/** Where a file is that may have been encrypted or decrypted since. */
function pathNow(path: string): string {
  const other = isProtectedPath(path) ? plaintextPathFor(path) : path + LOCKED_FILE_SUFFIX
  return !existsSync(path) && existsSync(other) ? other : path
}

/**
 * Adds, moves or deletes the files or folders at these paths. Any number of callers do so at once, while the protection of
 * these paths stays as it is. The work gets the paths that the files have once it is their turn.
 */
export const keepProtection = <Result>(
  paths: readonly string[],
  work: (...paths: string[]) => Promise<Result>,
): Promise<Result> =>
  turns.run(paths.map(absolute), ({ hasWaited }) => work(...(hasWaited ? paths.map(pathNow) : paths)), false)
