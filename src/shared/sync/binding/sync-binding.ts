import { canonicalizeVaultPath, comparePaths, foldPathText } from '../../paths/index.ts'
import { FoundationBindingError } from './errors.ts'
import { isReservedJournal } from './journal-identities.ts'
import { isUuidV4, requireExactFields, requireIntegerInRange, requireVaultId } from './protocol-values.ts'

/** A cloud vault and the epoch of its history. */
export interface SyncScope {
  vaultId: string
  epoch: number
}

/** A local folder: this very one, not whatever bears its name later. */
export interface SyncRoot {
  canonicalPath: string
  identity: string
}

/** Ties a local folder to one cloud vault of one account on one sync service. */
export interface SyncBinding {
  bindingId: string
  accountId: string
  serverOrigin: string
  rootId: string
  scope: SyncScope
}

export interface RegistryEntry {
  binding: SyncBinding
  root: SyncRoot
  /** "ready" once the binding's journal exists. */
  state: 'allocated' | 'ready'
}

export type RegistryCommand =
  | { kind: 'list' }
  | { kind: 'find' | 'ready' | 'retire'; bindingId: string }
  | { kind: 'allocate'; binding: SyncBinding; root: SyncRoot }

const LONGEST_PATH = 4096
const LONGEST_IDENTITY = 512
const LONGEST_ACCOUNT_ID = 256
const CONTROL = /[\u0000-\u001F\u007F]/
const DRIVE_ROOT = /^[A-Za-z]:\/?$/

/** The validators build new records with their fields in this order, which the registry stores as text. */
export function validateSyncScope(value: unknown): SyncScope {
  const { vaultId, epoch } = requireExactFields(value, ['vaultId', 'epoch'], 'scope')
  return {
    vaultId: requireVaultId(vaultId),
    epoch: requireIntegerInRange(epoch, 1, Number.MAX_SAFE_INTEGER, 'scope.epoch'),
  }
}

const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length >= 1 && value.length <= longest

export function validateSyncRoot(value: unknown): SyncRoot {
  const { canonicalPath, identity } = (value ?? {}) as Partial<Record<string, unknown>>
  if (!isText(canonicalPath, LONGEST_PATH) || !isText(identity, LONGEST_IDENTITY) || CONTROL.test(identity)) {
    throw new FoundationBindingError('invalid-root')
  }
  const isRoot = canonicalPath === '/' || DRIVE_ROOT.test(canonicalPath) || canonicalPath.startsWith('//')
  if (canonicalizeVaultPath(canonicalPath) !== canonicalPath || isRoot) throw new FoundationBindingError('invalid-root')
  return { canonicalPath, identity }
}

/** Whether the text is an HTTPS origin as a URL writes it: no path, no default port, no closing slash. */
export function isServerOrigin(value: unknown): value is string {
  if (typeof value !== 'string' || !URL.canParse(value)) return false
  const { protocol, origin } = new URL(value)
  return protocol === 'https:' && origin === value
}

export function validateBinding(value: unknown): SyncBinding {
  const { bindingId, accountId, serverOrigin, rootId, scope } = (value ?? {}) as Partial<Record<string, unknown>>
  if (!isUuidV4(bindingId) || !isUuidV4(rootId) || isReservedJournal(bindingId)) {
    throw new FoundationBindingError('invalid-binding')
  }
  if (!isText(accountId, LONGEST_ACCOUNT_ID)) throw new FoundationBindingError('invalid-account')
  if (!isServerOrigin(serverOrigin)) throw new FoundationBindingError('invalid-origin')
  return { bindingId, accountId, serverOrigin, rootId, scope: validateSyncScope(scope) }
}

/** The top folders of disks have the same low numbers everywhere. */
const LAST_TOP_FOLDER = 256

/**
 * What of the identity outlasts a restart: a disk gets another device number when it is plugged in again. Where the
 * system knows no time of creation, a low inode alone could mean any disk.
 */
function lastingIdentity({ identity }: SyncRoot): string {
  const [, inode, created] = /^desktop:\d+:(\d+):(\d+)$/.exec(identity) ?? []
  const isTelling = created !== undefined && (created !== '0' || Number(inode) > LAST_TOP_FOLDER)
  return isTelling ? `${inode}:${created}` : identity
}

export const sameSyncRoot = (one: SyncRoot, other: SyncRoot) =>
  one.canonicalPath === other.canonicalPath && lastingIdentity(one) === lastingIdentity(other)

/**
 * Whether the folder was renamed or moved on its disk. Where the system knows no time of creation, a new folder can have
 * the inode of a deleted one, or of one on another disk.
 */
export const isMovedRoot = (old: SyncRoot, now: SyncRoot) =>
  old.canonicalPath !== now.canonicalPath &&
  /^desktop:\d+:\d+:[1-9]\d*$/.test(old.identity) &&
  lastingIdentity(old) === lastingIdentity(now)

/** Whether the folders share files, also where letter case makes no difference. */
export const rootsOverlap = (one: SyncRoot, other: SyncRoot) =>
  one.identity === other.identity ||
  comparePaths(foldPathText(one.canonicalPath), foldPathText(other.canonicalPath)) !== 'disjoint'

/** Why the binding can't stand beside another one, or null. */
export function bindingConflict(
  other: RegistryEntry,
  binding: SyncBinding,
  root: SyncRoot,
): 'root-identity-reused' | 'root-overlap' | 'vault-already-bound' | null {
  if (other.binding.rootId === binding.rootId) return 'root-identity-reused'
  if (rootsOverlap(other.root, root)) return 'root-overlap'
  const isSameVault =
    other.binding.accountId === binding.accountId &&
    other.binding.serverOrigin === binding.serverOrigin &&
    other.binding.scope.vaultId === binding.scope.vaultId
  return isSameVault ? 'vault-already-bound' : null
}
