import type { AppBridge } from '#shared/channels/index.ts'
import { findAppBridge } from './bridge.ts'
import { createRuntimeCrypto, type RuntimeCrypto } from './crypto.ts'
import { createRuntimeDatabase, type RuntimeDatabase } from './database.ts'
import { createFsDriver, type FsDriver } from './files.ts'
import { getRuntimeVaultDir } from './vault-dir.ts'
import { createVaultFsDriver } from './vault-fs-driver.ts'

/** Writes a note's text only when the file still holds the expected one. */
export type TaskMutation = AppBridge['runtimeTaskMutation']

export interface RuntimeAdapters {
  db: RuntimeDatabase
  fs: FsDriver
  crypto: RuntimeCrypto
  vaultDir(): string | null
  taskMutation: TaskMutation
}

const taskMutation: TaskMutation = async (request) => {
  const mutate = findAppBridge()?.runtimeTaskMutation
  if (!mutate) throw new Error('Native task editing is unavailable.')
  return mutate(request)
}

let shared: RuntimeAdapters | undefined

/** The window's one set, made on first use. */
export function getRuntimeAdapters(): RuntimeAdapters {
  shared ??= {
    db: createRuntimeDatabase(),
    fs: createVaultFsDriver(createFsDriver()),
    crypto: createRuntimeCrypto(),
    vaultDir: getRuntimeVaultDir,
    taskMutation,
  }
  return shared
}
