import { basename, dirname, resolve } from 'node:path'
import type { VaultEntry } from '#shared/channels/watcher.ts'
import { type FileTrouble, fileTrouble } from '#shared/files/index.ts'
import { forwardSlashPath } from '#shared/paths/index.ts'
import { untilAllAnswer } from '../vault/files/index.ts'
import { createIgnoreRules } from '../vault/ignored-paths.ts'
import { followFolder } from './follow-folder.ts'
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
  onRootLost(): void
  onError(error: unknown): void
}

export type VaultWatch = Awaited<ReturnType<typeof openWatch>>

/** Resolves once all of the vault is watched. What is heard waits until `tell` is called. */
async function openWatch(vaultPath: string, { excludedNames, settleMs, observe, onRootLost, onError }: Options) {
  const vault = resolve(vaultPath)
  const { isIgnored, isUnlisted, isEligible } = createIgnoreRules(vault, excludedNames)
  const queue = await createVaultObservationQueue(vault, observe, onError)
  const fail = (error: unknown) => {
    queue.close()
    onError(error)
  }
  let isTelling = false
  const tree = new TreeWatcher(vault, {
    depth: WATCHED_DEPTH,
    isIgnored,
    isUnlisted,
    settleMs,
    hasRoom: () => isTelling && queue.room > LEAST_ROOM,
    onEvent: (path, hint) => queue.enqueue(forwardSlashPath(path), hint),
    onRootLost,
    onError: fail,
  })
  // The main process reads the folders itself.
  await untilAllAnswer(vault)
  await tree.start().catch(fail)

  return {
    queue,
    /** Whether the file was there when last heard of it. */
    knowsFile: (path: string) => tree.knowsFile(path),
    /** For a file or folder that may have changed without an event. */
    look: (path: string) => tree.look(dirname(path), basename(path)),
    listFolders: tree.listFolders,
    hasFileNamed: (name: string) => tree.hasFileNamed(name),
    findUnlisted: (name: string) => tree.findUnlisted(name),
    isEligible,
    tell: () => void (isTelling = true),
    close() {
      queue.close()
      tree.close()
    },
  }
}

export interface BegunWatch {
  vaultPath: string
  /** Closed already if the folder was lost meanwhile. */
  opened: Promise<VaultWatch>
  close(): void
}

interface BeginOptions extends Omit<Options, 'onRootLost' | 'onError'> {
  /** The folder was gone or is another one, or a disk in it has come or gone. This watch has ended. */
  onReturned(wasGone: boolean): void
  /** What is wrong with the vault is told once. */
  tellError(trouble: FileTrouble): void
}

export function beginWatch(vaultPath: string, { onReturned, tellError, ...options }: BeginOptions): BegunWatch {
  let isTold = false
  const closeOpened = () =>
    void opened.then(
      ({ close }) => close(),
      () => {},
    )
  const folder = followFolder(vaultPath, { onLost: closeOpened, onMissing: tellError, onReturned })
  async function tellUnlessLost(error: unknown): Promise<void> {
    if (!(await folder.isThere()) || isTold) return
    isTold = true
    tellError(fileTrouble(error))
  }
  const opened = openWatch(vaultPath, {
    ...options,
    onRootLost: folder.lose,
    onError(error) {
      console.error('[fileWatcher] Observation failed; metadata preserved:', error)
      void tellUnlessLost(error)
    },
  })
  return {
    vaultPath,
    opened,
    close() {
      folder.close()
      closeOpened()
    },
  }
}
