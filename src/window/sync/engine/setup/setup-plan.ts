import {
  isUuidV4,
  sameSyncRoot,
  type SyncBinding,
  type SyncRoot,
  validateBinding,
  validateSyncRoot,
} from '#shared/sync/binding/index.ts'
import { CONTENT_POLICY_ID, SyncTreeScanner } from '#shared/sync/tree/index.ts'
import { normalizeSyncPath, pathIdentityKey } from '#shared/paths/index.ts'
import { LONGEST_SYNC_TEXT } from '#shared/sync/sync-size.ts'
import { isIntegerIn, isSha256Hex } from '../protocol/index.ts'
import { deepFreeze, isSameJson, jsonDigest } from './json-digest.ts'
import {
  type ConnectionPreviewRecord,
  PREVIEW_FORMAT,
  type PreviewEntry,
  type RemoteFileItem,
  targetScope,
} from './preview-record.ts'
import { FoundationSetupError } from './setup-errors.ts'

const PLAN_FORMAT = 'yorv-sync-setup/1'

export interface PlannedFile {
  path: string
  itemId: string
}

/**
 * What the user has approved: the preview, and the identity of each local file in the cloud vault. Its digest depends
 * on the order of the fields.
 */
export interface SetupPlan {
  format: typeof PLAN_FORMAT
  binding: SyncBinding
  preview: ConnectionPreviewRecord
  /** The digest of the plan that this one replaces, if there is one. */
  previousApprovalDigest?: string
  /** With it, all identities of earlier plans. None is ever given to another file. */
  priorItemIds?: string[]
  files: PlannedFile[]
  digest: string
}

function require(condition: unknown, code: string): asserts condition {
  if (!condition) throw new FoundationSetupError(code)
}

const withoutDigest = <T extends { digest: unknown }>({ digest: _, ...rest }: T) => rest

/** Every identity that the plan and those before it have given out. */
const givenItemIds = ({ priorItemIds = [], files }: SetupPlan): string[] =>
  [...new Set([...priorItemIds, ...files.map(({ itemId }) => itemId)])].sort()

const localEntries = ({ entries }: ConnectionPreviewRecord) =>
  entries.filter((entry): entry is PreviewEntry & { local: object } => entry.local !== null)

function checkPreview(preview: ConnectionPreviewRecord): void {
  const policy = preview.settings.contentPolicy
  require(policy === undefined || policy === CONTENT_POLICY_ID, 'unsupported-content-policy')
  const isApprovable = preview.approvable === true && preview.issues.length === 0
  require(preview.format === PREVIEW_FORMAT && isApprovable, 'preview-blocked')
  const isIntact = isSha256Hex(preview.digest) && jsonDigest(withoutDigest(preview)) === preview.digest
  require(isIntact, 'damaged-preview')
  validateSyncRoot(preview.root)
}

function checkApprovalLink({ previousApprovalDigest, priorItemIds }: SetupPlan, maxEntries: number): void {
  if (previousApprovalDigest === undefined) return require(priorItemIds === undefined, 'invalid-approval-link')
  require(isSha256Hex(previousApprovalDigest), 'invalid-approval-link')
  require(Array.isArray(priorItemIds) && priorItemIds.length <= maxEntries, 'invalid-approval-link')
  require(priorItemIds.every(isUuidV4), 'invalid-plan')
  const isSorted = priorItemIds.every((id, index) => index === 0 || priorItemIds[index - 1]! < id)
  require(isSorted, 'invalid-approval-link')
}

/** The ids of the state items. */
function checkStates({ remote }: ConnectionPreviewRecord, maxEntries: number): Set<string> {
  const { states = [], items, headRevision } = remote
  require(Array.isArray(states) && states.length + items.length <= maxEntries, 'invalid-plan')
  const taken = new Set(items.map(({ itemId }) => itemId))
  const ids = new Set<string>()
  for (const { itemId, revision, kind, ciphertextBytes, sha256 } of states) {
    const isValid =
      isUuidV4(itemId) &&
      !taken.has(itemId) &&
      isIntegerIn(revision, 1, headRevision) &&
      (kind === 'put' || kind === 'delete') &&
      isIntegerIn(ciphertextBytes, 0) &&
      isSha256Hex(sha256)
    require(isValid, 'invalid-plan')
    taken.add(itemId)
    ids.add(itemId)
  }
  return ids
}

function checkFiles(plan: SetupPlan, scanner: SyncTreeScanner, stateIds: ReadonlySet<string>): void {
  const { preview, files, priorItemIds = [] } = plan
  const isRevised = plan.previousApprovalDigest !== undefined
  const entries = localEntries(preview)
  require(entries.length === files.length && files.length === preview.local.files, 'invalid-plan')
  const remoteItems = new Map(preview.remote.items.map((item) => [item.itemId, item]))
  const prior = new Set(priorItemIds)
  const keys = new Set<string>()
  const ids = new Set<string>()
  let totalBytes = 0

  const isRemoteItem = (remote: RemoteFileItem, path: string) =>
    pathIdentityKey(remote.path) === pathIdentityKey(path) && isSameJson(remoteItems.get(remote.itemId), remote)

  for (const [index, { path, local, remote, classification }] of entries.entries()) {
    const { itemId, path: filePath } = files[index]!
    const isReadable =
      normalizeSyncPath(path) === path &&
      local.path === path &&
      !scanner.isExcluded(path) &&
      isSha256Hex(local.sha256) &&
      isIntegerIn(local.bytes, 0, scanner.limits.maxFileBytes)
    require(isReadable, 'invalid-plan')

    const key = pathIdentityKey(path)
    require(filePath === path && !keys.has(key) && !ids.has(itemId), 'invalid-identities')
    require(isUuidV4(itemId), 'invalid-plan')
    require(!stateIds.has(itemId), 'invalid-identities')
    keys.add(key)
    ids.add(itemId)
    totalBytes += local.bytes

    const meetsRemote = ['identical', 'collision', 'remote_deleted'].includes(classification)
    const isClassified = remote ? meetsRemote && isRemoteItem(remote, path) : classification === 'local_only'
    require(isClassified, 'invalid-identities')
    const isFresh = !remoteItems.has(itemId) && (isRevised || !remote)
    require(itemId === remote?.itemId || (isRevised && prior.has(itemId)) || isFresh, 'invalid-identities')
  }
  require(totalBytes === preview.local.bytes && totalBytes <= scanner.limits.maxTotalBytes, 'invalid-plan')
}

function checkPlan(plan: SetupPlan): void {
  require(plan.format === PLAN_FORMAT && isSha256Hex(plan.digest), 'invalid-plan')
  require(jsonDigest(withoutDigest(plan)) === plan.digest, 'damaged-plan')
  const binding = validateBinding(plan.binding)
  const { preview } = plan
  checkPreview(preview)
  const { accountId, serverOrigin } = preview.account
  const isSameAccount = accountId === binding.accountId && serverOrigin === binding.serverOrigin
  require(isSameAccount && isSameJson(targetScope(preview.target), binding.scope), 'binding-mismatch')

  const { scanLimits, excludedPaths } = preview.settings
  const scanner = new SyncTreeScanner(preview.root.canonicalPath, scanLimits, excludedPaths)
  const { maxEntries } = scanner.limits
  const areLists = [preview.entries, preview.remote.items].every(
    (list) => Array.isArray(list) && list.length <= maxEntries,
  )
  require(areLists && Array.isArray(plan.files), 'invalid-plan')
  checkApprovalLink(plan, maxEntries)
  checkFiles(plan, scanner, checkStates(preview, maxEntries))
}

/** The texts of checked plans, and the one that was read last: checking a plan of 10,000 files takes long. */
const checkedTexts = new WeakMap<SetupPlan, string>()
let lastRead: WeakRef<SetupPlan> | null = null

/** Checks a plan that was parsed from its text, in which the order of the fields is kept. */
function parseSetupPlan(value: unknown): SetupPlan {
  const plan = value as SetupPlan
  if (checkedTexts.has(plan)) return plan
  try {
    checkPlan(plan)
  } catch (error) {
    // Whatever has the wrong form fails somewhere in the checks.
    throw error instanceof FoundationSetupError ? error : new FoundationSetupError('invalid-plan')
  }
  return deepFreeze(plan)
}

export function parseSetupPlanText(text: unknown): SetupPlan {
  const known = lastRead?.deref()
  if (known && checkedTexts.get(known) === text) return known
  const isBounded =
    typeof text === 'string' &&
    text.length <= LONGEST_SYNC_TEXT &&
    new TextEncoder().encode(text).length <= LONGEST_SYNC_TEXT
  require(isBounded, 'plan-size-limit')
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    throw new FoundationSetupError('invalid-plan')
  }
  const plan = parseSetupPlan(value)
  checkedTexts.set(plan, text)
  lastRead = new WeakRef(plan)
  return plan
}

const finishPlan = (plan: Omit<SetupPlan, 'digest'>): SetupPlan =>
  parseSetupPlanText(JSON.stringify({ ...plan, digest: jsonDigest(plan) }))

/** The first plan of a binding. A local file that meets a remote one takes its identity. */
export function createSetupPlan(
  preview: ConnectionPreviewRecord,
  binding: SyncBinding,
  newId: () => string,
): SetupPlan {
  const files = localEntries(preview).map(({ path, remote }) => ({ path, itemId: remote?.itemId ?? newId() }))
  return finishPlan({ format: PLAN_FORMAT, binding: validateBinding(binding), preview, files })
}

/** The plan for a new preview of a connection that was prepared, but never became active. */
export function reviseSetupPlan(
  approvedPlan: SetupPlan,
  preview: ConnectionPreviewRecord,
  newId: () => string,
): SetupPlan {
  const approved = parseSetupPlan(approvedPlan)
  const approvedIds = new Map(approved.files.map(({ path, itemId }) => [path, itemId]))
  const priorItemIds = givenItemIds(approved)
  const prior = new Set(priorItemIds)
  const files = localEntries(preview).map(({ path, remote }) => {
    const remoteId = remote && !prior.has(remote.itemId) ? remote.itemId : null
    return { path, itemId: approvedIds.get(path) ?? remoteId ?? newId() }
  })
  const revised = finishPlan({
    format: PLAN_FORMAT,
    binding: approved.binding,
    preview,
    previousApprovalDigest: approved.digest,
    priorItemIds,
    files,
  })
  revalidateSetupPlan(approved, revised)
  return revised
}

export function assertPlanBinding(plan: SetupPlan, binding: SyncBinding, root?: SyncRoot): void {
  require(isSameJson(plan.binding, validateBinding(binding)), 'binding-mismatch')
  if (root) require(sameSyncRoot(plan.preview.root, root), 'root-changed')
}

function checkRemoteHistory(approved: ConnectionPreviewRecord, revised: ConnectionPreviewRecord): void {
  const { headRevision } = revised.remote
  require(isIntegerIn(headRevision, approved.remote.headRevision), 'remote-regressed')
  if (headRevision === approved.remote.headRevision) {
    return require(isSameJson(approved.remote, revised.remote), 'remote-history-changed')
  }
  const follows = (before: { itemId: string; revision: number }[], after: { itemId: string; revision: number }[]) => {
    const items = new Map(after.map((item) => [item.itemId, item]))
    return before.every((item) => {
      const later = items.get(item.itemId)
      if (!later || later.revision > headRevision) return false
      return later.revision > item.revision || isSameJson(later, item)
    })
  }
  const isKept =
    follows(approved.remote.items, revised.remote.items) &&
    follows(approved.remote.states ?? [], revised.remote.states ?? [])
  require(isKept, 'remote-history-changed')
}

function checkIdentities(approved: SetupPlan, revised: SetupPlan): void {
  const approvedIds = new Map(approved.files.map(({ path, itemId }) => [path, itemId]))
  const prior = new Set(revised.priorItemIds)
  const remoteIds = new Set(revised.preview.remote.items.map(({ itemId }) => itemId))
  const entries = localEntries(revised.preview)
  for (const [index, { path, itemId }] of revised.files.entries()) {
    const approvedId = approvedIds.get(path)
    const remoteId = entries[index]!.remote?.itemId
    const takesRemote = remoteId !== undefined && !prior.has(remoteId)
    const isExpected =
      approvedId !== undefined
        ? itemId === approvedId
        : takesRemote
          ? itemId === remoteId
          : !prior.has(itemId) && !remoteIds.has(itemId)
    require(isExpected, 'setup-identity-changed')
  }
}

/** Whether the revised plan may take the place of the approved one. */
export function revalidateSetupPlan(approved: SetupPlan, revised: SetupPlan): void {
  const isLinked =
    revised.previousApprovalDigest === approved.digest && isSameJson(revised.priorItemIds, givenItemIds(approved))
  require(isLinked, 'setup-approval-changed')
  assertPlanBinding(revised, approved.binding, approved.preview.root)
  require(isSameJson(approved.preview.settings, revised.preview.settings), 'setup-settings-changed')
  checkRemoteHistory(approved.preview, revised.preview)

  const before = approved.preview.target
  const after = revised.preview.target
  const wasCreated = before.kind === 'new' && after.kind === 'existing' && isSameJson(targetScope(before), after.scope)
  require(isSameJson(before, after) || wasCreated, 'setup-target-changed')
  checkIdentities(approved, revised)
}
