import { FileWorkSession, type FileApi } from '#shared/files/index.ts'
import {
  FOUNDATION_FILE_LIMITS,
  isUuidV4,
  validateSyncRoot,
  type FileCommand,
  type SyncRoot,
} from '#shared/sync/binding/index.ts'
import { foundationFileApi } from './file-api.ts'
import { requireBridge } from './journals.ts'
import { createTurns } from './turns.ts'
import type { FileAccessHandle } from './types.ts'

/** All folders share this queue, since the main process refuses more requests than it can handle at once. */
const inTurn = createTurns(FOUNDATION_FILE_LIMITS.maxConcurrentCalls)

export async function openFiles(given: SyncRoot): Promise<FileAccessHandle> {
  const bridge = requireBridge('file_platform_unavailable')
  const root = validateSyncRoot(given)
  const lease = await bridge.foundationFilesOpen(root)
  if (!isUuidV4(lease)) throw new Error('file_invalid_lease')
  let closing: Promise<void> | null = null
  /** Settles when no work has the folder to itself, or waits for that. */
  let exclusiveWork: Promise<unknown> | null = null

  const assertOpen = () => {
    if (closing) throw new Error('file_lease_closed')
  }

  async function send(command: FileCommand, access?: string): Promise<unknown> {
    assertOpen()
    // Such a request would hold its place in the line while it waits for work that needs the place.
    while (!access && exclusiveWork) await exclusiveWork
    return inTurn(async () => {
      assertOpen()
      const answer = await bridge.foundationFilesCall(lease, command, access)
      assertOpen()
      return answer
    })
  }

  async function runExclusive<Result>(work: (files: FileApi) => Result | Promise<Result>): Promise<Result> {
    const access = await bridge.foundationFilesBegin(lease)
    if (!isUuidV4(access)) throw new Error('file_invalid_access')
    const session = new FileWorkSession(assertOpen)
    try {
      return await session.run(
        foundationFileApi((command) => send(command, access)),
        work,
      )
    } finally {
      await session.close()
      if (!closing) await bridge.foundationFilesEnd(lease, access)
    }
  }

  return {
    fs: foundationFileApi((command) => send(command)),
    async exclusive(work) {
      assertOpen()
      const running = runExclusive(work)
      const mine = Promise.allSettled([exclusiveWork, running]).then(() => {
        if (exclusiveWork === mine) exclusiveWork = null
      })
      exclusiveWork = mine
      return running
    },
    close: () => (closing ??= bridge.foundationFilesClose(lease)),
  }
}
