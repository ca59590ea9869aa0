import { realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { forwardSlashPath } from '#shared/paths/index.ts'
import { createKeyedQueues } from '#shared/serial-queue.ts'

export type VaultOperation = 'backup' | 'recovery_cleanup'

/** The same for all links to a vault. The folder may be missing. */
function canonicalKey(vaultPath: string): string {
  const path = resolve(vaultPath)
  try {
    return forwardSlashPath(realpathSync.native(path))
  } catch {
    return forwardSlashPath(join(realpathSync.native(dirname(path)), basename(path)))
  }
}

/** Runs the long operations on a whole vault one after another; different vaults don't wait for each other. */
export class VaultOperationRunner {
  private readonly queues = createKeyedQueues()

  async runExclusive<Result>(
    vaultPath: string,
    _operation: VaultOperation,
    work: (key: string) => Result | Promise<Result>,
  ): Promise<Result> {
    const key = canonicalKey(vaultPath)
    return this.queues.run(key, () => work(key))
  }
}

/** Also used by sync: its recovery must not clean up a vault while a backup packs it. */
export const sharedVaultOperationRunner = new VaultOperationRunner()
