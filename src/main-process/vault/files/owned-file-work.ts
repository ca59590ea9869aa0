import { FileWorkSession, type FileApi } from '#shared/files/index.ts'
import { FOUNDATION_FILE_LIMITS, sameSyncRoot } from '#shared/sync/binding/index.ts'
import { withLockedFileAccess } from './locked-access.ts'
import { createRootFileAccess } from './root-file-access.ts'
import { inspectFolder } from './sync-root.ts'

/**
 * Runs a job that has the whole folder to itself. It fails as soon as another folder stands in the root's place.
 * Everybody else waits meanwhile, so long work comes in slices, each a call of its own.
 */
export async function runOwnedFileWork<Result>(
  root: string,
  job: (fileApi: FileApi) => Result | Promise<Result>,
  check?: () => void | Promise<void>,
  signal?: AbortSignal,
): Promise<Result> {
  const expected = await inspectFolder(root)
  const session = new FileWorkSession(async () => {
    await check?.()
    if (!sameSyncRoot(await inspectFolder(root), expected)) throw new Error('file_work_root_changed')
  })
  try {
    return await withLockedFileAccess(
      [root],
      () => session.run(createRootFileAccess(root, FOUNDATION_FILE_LIMITS, 'owned'), job),
      { signal },
    )
  } finally {
    await session.close()
  }
}
