import type { TaskMutation, TaskMutationAnswer } from '#shared/tasks/index.ts'
import { findAppBridge } from './bridge.ts'
import { createRuntimeCrypto, type RuntimeCrypto } from './crypto.ts'
import { createRuntimeDatabase, type RuntimeDatabase } from './database.ts'
import { createFsDriver, type FsDriver } from './files.ts'
import { getRuntimeVaultDir } from './vault-dir.ts'
import { createVaultFsDriver } from './vault-fs-driver.ts'

export interface RuntimeAdapters {
  db: RuntimeDatabase
  fs: FsDriver
  crypto: RuntimeCrypto
  vaultDir(): string | null
  taskMutation(mutation: TaskMutation): Promise<TaskMutationAnswer>
}

let shared: RuntimeAdapters | undefined

/** Created on first use, and shared by the whole window. */
export function getRuntimeAdapters(): RuntimeAdapters {
  shared ??= {
    db: createRuntimeDatabase(),
    fs: createVaultFsDriver(createFsDriver()),
    crypto: createRuntimeCrypto(),
    vaultDir: getRuntimeVaultDir,
    async taskMutation(mutation) {
      const mutate = findAppBridge()?.runtimeTaskMutation
      if (!mutate) throw new Error('Native task editing is unavailable.')
      return mutate(mutation)
    },
  }
  return shared
}
