import { createSerialQueue } from '#shared/serial-queue.ts'
import type { FsDriver } from '../runtime/files.ts'

/** The first free one of "name", "name (1)", "name (2)" …, each with the suffix. */
export async function findFreeName(
  fs: Pick<FsDriver, 'exists'>,
  folder: string,
  name: string,
  suffix: string,
  numbered = (count: number) => `${name} (${count})`,
): Promise<string> {
  let candidate = name
  for (let count = 1; await fs.exists(`${folder}/${candidate}${suffix}`); count++) candidate = numbered(count)
  return candidate
}

const inTurn = createSerialQueue()

/**
 * Whoever takes a free name and creates a file there runs in here: two captures of one title at the same moment would
 * find the same name free, and the later one would overwrite the earlier. All windows share the browser's lock.
 */
export function createInTurn<Result>(work: () => Promise<Result>): Promise<Result> {
  if (typeof navigator !== 'undefined' && navigator.locks) return navigator.locks.request('create-file', work)
  return inTurn(work)
}

/** New notes go to the inbox when there is one. */
export async function captureFolder(fs: Pick<FsDriver, 'exists'>, vaultPath: string): Promise<string> {
  const inbox = `${vaultPath}/Inbox`
  return (await fs.exists(inbox)) ? inbox : vaultPath
}
