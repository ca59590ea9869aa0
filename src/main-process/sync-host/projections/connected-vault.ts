import { realpathSync } from 'node:fs'
import { canonicalizeVaultPath, withoutClosingSlashes } from '#shared/paths/index.ts'
import { sameSyncRoot, type RegistryEntry } from '#shared/sync/binding/index.ts'
import { inspectSyncRoot } from '../../vault/files/index.ts'

/**
 * Runs work for the folder that sync means, if that is the open vault and stays it. The index knows the vault by the
 * path that the user has opened, which is what the work gets.
 */
export async function withConnectedVault<Result>(
  getVaultPath: () => string | null,
  canonicalRoot: string,
  failure: string,
  work: (appRoot: string) => Promise<Result>,
): Promise<Result> {
  const vault = getVaultPath()
  function check(): void {
    let real: string | null = null
    try {
      if (vault && getVaultPath() === vault) real = canonicalizeVaultPath(realpathSync.native(vault))
    } catch {
      // The folder is gone.
    }
    if (real === null || real !== canonicalRoot) throw new Error(failure)
  }
  check()
  const result = await work(withoutClosingSlashes(vault!))
  check()
  return result
}

export type OpenRegistry = () => Promise<{
  catalogue: { list(): Promise<RegistryEntry[]> }
  close(): Promise<void>
} | null>

/** What the folder is connected to. One that isn't costs a look at the registry, whatever its size. */
export async function findConnection(openRegistry: OpenRegistry, vault: string | null): Promise<RegistryEntry | null> {
  const registry = vault ? await openRegistry() : null
  if (!registry) return null
  try {
    const entries = await registry.catalogue.list()
    if (entries.length === 0) return null
    const root = await inspectSyncRoot(vault!)
    return entries.find((entry) => sameSyncRoot(entry.root, root)) ?? null
  } finally {
    await registry.close()
  }
}
