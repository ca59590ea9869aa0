import { resolve } from 'node:path'
import type { VaultEntry } from '#shared/channels/watcher.ts'
import { forwardSlashPath } from '#shared/paths/index.ts'
import { createIgnoreRules } from '../vault/ignored-paths.ts'
import type { ObservationPorts } from './observation-queue.ts'
import { TreeWatcher } from './tree-watcher.ts'
import { createVaultObservationQueue } from './vault-observation.ts'

const WATCHED_DEPTH = 10
const LEAST_ROOM = 50

interface Options {
  excludedNames: readonly string[]
  /** A file is looked at once nothing has happened to it for so long. */
  settleMs: number
  observe: ObservationPorts<VaultEntry>['apply']
  onError(error: unknown): void
}

export type VaultWatch = Awaited<ReturnType<typeof openWatch>>

/** Resolves once all of the vault is watched. What is heard waits until `tell` is called. */
export async function openWatch(vaultPath: string, { excludedNames, settleMs, observe, onError }: Options) {
  const vault = resolve(vaultPath)
  const { isIgnored, isEligible } = createIgnoreRules(vault, excludedNames)
  const queue = await createVaultObservationQueue(vault, observe, onError)
  const fail = (error: unknown) => {
    queue.close()
    onError(error)
  }
  let isTelling = false
  const tree = new TreeWatcher(vault, {
    depth: WATCHED_DEPTH,
    isIgnored,
    settleMs,
    hasRoom: () => isTelling && queue.room > LEAST_ROOM,
    onEvent: (path, hint) => queue.enqueue(forwardSlashPath(path), hint),
    onError: fail,
  })
  await tree.start().catch(fail)

  return {
    vaultPath,
    queue,
    /** Whether the file was there when last heard of it. */
    knowsFile: (path: string) => tree.knowsFile(path),
    isEligible,
    tell: () => void (isTelling = true),
    close() {
      queue.close()
      tree.close()
    },
  }
}
