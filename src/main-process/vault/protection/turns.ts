import { PathLockCoordinator } from '../files/index.ts'
import { absolute } from './locate.ts'

// The files' own locks last for one file. These last for all that is done with an item, and nothing that has one of them
// may ask for another.

const turns = new PathLockCoordinator()

/** Protects, locks, unlocks or opens an item for good. It waits for files that are on their way into, out of or within it. */
export const changeProtection = <Result>(path: string, work: () => Promise<Result>): Promise<Result> =>
  turns.run([absolute(path)], work)

/** Adds, moves or deletes files. Any number of callers do so at once, while the protection of these paths stays as it is. */
export const keepProtection = <Result>(paths: readonly string[], work: () => Promise<Result>): Promise<Result> =>
  turns.run(paths.map(absolute), work, false)
