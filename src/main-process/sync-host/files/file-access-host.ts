import { randomUUID } from 'node:crypto'
import type { FileInfo } from '#shared/channels'
import { FileWorkSession, type FileApi } from '#shared/files/index.ts'
import {
  FOUNDATION_FILE_LIMITS,
  rootsOverlap,
  sameSyncRoot,
  validateSyncRoot,
  type FileCommand,
  type SyncRoot,
  type WireFileInfo,
} from '#shared/sync/binding/index.ts'
import {
  createRootFileAccess,
  findSilentDisks,
  inspectSyncRoot,
  isSyncRootInPlace,
  isUnfinished,
  pathLocks,
  resolvePathAliases,
  withLockedFileAccess,
  type LockHandle,
} from '../../vault/files/index.ts'
import { adoptNoteFile } from '../../vault/note-texts/index.ts'
import { isWriting, pathsOf, refuse, validateFileCommand } from './file-command.ts'
import { removeRecoveryFolder } from './recovery-folder.ts'

const { maxConcurrentCalls, maxOpenRoots } = FOUNDATION_FILE_LIMITS
const MOST_CALLS = 128
const LONGEST_WAIT_MS = 1000

/** While it is open, no other caller in this process can touch the folder. */
interface ExclusiveAccess {
  lock: LockHandle
  session: FileWorkSession
  ending: Promise<void> | null
}

interface FileLease {
  id: string
  owner: object
  root: SyncRoot
  files: FileApi
  session: FileWorkSession
  /** Aborted when the lease begins to close. */
  open: AbortController
  accesses: Map<string, ExclusiveAccess>
  closing: Promise<void> | null
}

const wireInfo = ({ modified, created, ...info }: FileInfo): WireFileInfo => ({
  ...info,
  modified: modified.getTime(),
  created: created.getTime(),
})

async function execute(files: FileApi, command: FileCommand): Promise<unknown> {
  switch (command.kind) {
    case 'read':
      return files.readFileBytes(command.path)
    case 'readStable':
      return files.readStableFileBytes!(command.path)
    case 'hashStable':
      return files.hashStableFile!(command.path)
    case 'needsFolderKeys':
      return files.needsFolderKeys!(command.path)
    case 'isBeingChanged':
      return files.isBeingChanged!(command.path)
    case 'awayDisks':
      return files.findAwayDisks!(command.path)
    case 'exists':
      return files.exists(command.path)
    case 'spell':
      return files.spelledPath!(command.path)
    case 'stat':
      return wireInfo(await files.stat(command.path))
    case 'list':
      return (await files.readdir(command.path)).filter(({ name }) => !isUnfinished(name)).map(wireInfo)
    case 'mkdir':
      return files.mkdir(command.path)
    case 'create':
      return files.writeFileBytesNoReplace(command.path, command.bytes)
    case 'move':
      await files.renameNoReplace!(command.from, command.to)
      return adoptNoteFile(command.to)
    case 'removeEmpty':
      return files.removeEmptyDirectory!(command.path)
    case 'removeRecovery':
      return removeRecoveryFolder(files, command.path)
  }
}

/** The vault's files for the sync engine: it can create and move them, but neither overwrite nor delete. */
export function createFileAccessHost() {
  const leases = new Map<string, FileLease>()
  let calls = 0
  let executing = 0
  let waitingBegins = 0

  function requireLease(owner: object, id: string): FileLease {
    const lease = leases.get(id)
    return lease?.owner === owner && !lease.closing ? lease : refuse()
  }

  /** Fails when another folder stands at the path now; when none does, the lease also closes itself. */
  function checkRoot(lease: FileLease): void {
    if (lease.closing) refuse()
    let isInPlace: boolean
    try {
      isInPlace = isSyncRootInPlace(lease.root)
    } catch (error) {
      void closeLease(lease).catch((failure) => console.error('[foundation] File closure failed:', failure))
      throw error
    }
    if (!isInPlace) refuse()
  }

  function endAccess(lease: FileLease, id: string): Promise<void> {
    const access = lease.accesses.get(id)
    if (!access) return refuse()
    access.ending ??= access.session.close().then(() => {
      access.lock.release()
      lease.accesses.delete(id)
    })
    return access.ending
  }

  function closeLease(lease: FileLease): Promise<void> {
    lease.closing ??= (async () => {
      lease.open.abort()
      await lease.session.close()
      await Promise.all(Array.from(lease.accesses.keys(), (id) => endAccess(lease, id)))
      leases.delete(lease.id)
    })()
    return lease.closing
  }

  async function run(files: FileApi, command: FileCommand): Promise<unknown> {
    if (executing >= maxConcurrentCalls) refuse()
    executing += 1
    try {
      return await execute(files, command)
    } finally {
      executing -= 1
    }
  }

  return {
    async open(owner: object, given: SyncRoot): Promise<string> {
      const root = validateSyncRoot(given)
      if (!sameSyncRoot(await inspectSyncRoot(root.canonicalPath), root)) refuse()
      const isTaken = [...leases.values()].some((lease) => rootsOverlap(lease.root, root))
      if (isTaken || leases.size >= maxOpenRoots) refuse()
      const lease: FileLease = {
        id: randomUUID(),
        owner,
        root,
        files: createRootFileAccess(root.canonicalPath, FOUNDATION_FILE_LIMITS, 'owned'),
        session: new FileWorkSession(() => checkRoot(lease)),
        open: new AbortController(),
        accesses: new Map(),
        closing: null,
      }
      leases.set(lease.id, lease)
      return lease.id
    },

    /** Resolves once no other job works in the folder. */
    async begin(owner: object, id: string): Promise<string> {
      const lease = requireLease(owner, id)
      if (waitingBegins >= maxOpenRoots) refuse()
      waitingBegins += 1
      const accessId = randomUUID()
      try {
        await lease.session.run(lease.files, async () => {
          const isDiskSilent = (await findSilentDisks(lease.root.canonicalPath)).length > 0
          // All saves wait behind this call, and it for those that a silent disk has not ended.
          const signals = [lease.open.signal, ...(isDiskSilent ? [AbortSignal.timeout(LONGEST_WAIT_MS)] : [])]
          const signal = AbortSignal.any(signals)
          const lock = await pathLocks.acquire(resolvePathAliases(lease.root.canonicalPath), true, signal)
          const access: ExclusiveAccess = {
            lock,
            session: new FileWorkSession(() => void ((lease.closing || access.ending) && refuse())),
            ending: null,
          }
          lease.accesses.set(accessId, access)
        })
        return accessId
      } catch (error) {
        // The folder was replaced while this waited.
        if (lease.accesses.has(accessId)) await endAccess(lease, accessId)
        throw error
      } finally {
        waitingBegins -= 1
      }
    },

    async end(owner: object, id: string, accessId: string): Promise<void> {
      await endAccess(requireLease(owner, id), accessId)
    },

    async call(owner: object, id: string, given: unknown, accessId?: string): Promise<unknown> {
      const lease = requireLease(owner, id)
      if (calls >= MOST_CALLS) refuse()
      const command = validateFileCommand(lease.root.canonicalPath, given)
      const access = accessId === undefined ? null : (lease.accesses.get(accessId) ?? refuse())
      if (access?.ending) refuse()
      calls += 1
      try {
        return await lease.session.run(lease.files, (files) => {
          // The folder is checked before and after this; only several steps, or a wait for a lock, need more.
          const direct = command.kind === 'removeRecovery' ? files : lease.files
          if (access) return access.session.run(direct, () => run(direct, command))
          // With a lock, a look at a folder would wait for all saves below it, and later ones for the look.
          if (command.kind === 'list' || command.kind === 'awayDisks') return run(files, command)
          return withLockedFileAccess(pathsOf(command), () => run(files, command), {
            exclusive: isWriting(command),
            signal: lease.open.signal,
          })
        })
      } finally {
        calls -= 1
      }
    },

    /** Resolves when nothing of the lease is at work any more. It may have closed itself when its folder was gone. */
    async close(owner: object, id: string): Promise<void> {
      const lease = leases.get(id)
      if (!lease) return
      if (lease.owner !== owner) return refuse()
      await closeLease(lease)
    },

    async closeOwner(owner: object): Promise<void> {
      const owned = [...leases.values()].filter((lease) => lease.owner === owner)
      await Promise.all(owned.map(closeLease))
    },
  }
}
