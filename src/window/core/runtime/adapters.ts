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
}

let shared: RuntimeAdapters | undefined

/** Created on first use, and shared by the whole window. */
export function getRuntimeAdapters(): RuntimeAdapters {
  shared ??= {
    db: createRuntimeDatabase(),
    fs: createVaultFsDriver(createFsDriver()),
    crypto: createRuntimeCrypto(),
    vaultDir: getRuntimeVaultDir,
  }
  return shared
}
