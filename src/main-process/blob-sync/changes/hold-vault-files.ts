import type { FileApi } from '#shared/files/index.ts'
import { withLockedFileAccess, withoutPathLocks } from '../../vault/files/index.ts'

/**
 * Runs what compares files of the vault and then replaces, moves or deletes them: nothing else in Yorv writes to them
 * meanwhile. The work must use the file access that it is given.
 */
export const holdVaultFiles = <Result>(
  fs: FileApi,
  absolutePaths: readonly string[],
  work: (fs: FileApi) => Promise<Result>,
): Promise<Result> => withLockedFileAccess(absolutePaths, () => work(withoutPathLocks(fs)))
