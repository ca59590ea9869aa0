import type { FileApi } from '#shared/files/index.ts'
import { normalizeSyncPath } from '#shared/paths/index.ts'
import {
  pullStagingPath,
  recoveryPostimagePath,
  recoveryPreimagePath,
  recoveryRenamePath,
} from '#shared/sync/service/staging-names.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import type { Scope } from '../../database/types.ts'
import { isRecoveryIdentity, SyncSelectiveRecoveryRequiredError } from '../binding-identity.ts'
import type { LocalPathState, PullDbPostcondition, PullMutation } from '../run/types.ts'
import { ABSENT, desiredPostimageState, sameFileState } from './local-mutations.ts'
import type { RecoveryOperation, RecoveryRunHeader, RecoveryRunJournal } from './types.ts'

// What recovery acts on is checked as a whole: a record that breaks a rule is refused, never repaired.

const isHash = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/i.test(value)
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0
const isIdentity = (value: unknown) => typeof value === 'string' && value.length > 0 && value.length <= 512

type Fields = Record<string, unknown>

const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function hasExactKeys(value: Fields, required: readonly string[], optional: readonly string[] = []): boolean {
  const keys = Object.keys(value)
  return required.every((key) => keys.includes(key)) && keys.every((key) => [...required, ...optional].includes(key))
}

function check(isSound: unknown, message: string): asserts isSound {
  if (!isSound) throw new Error(message)
}

export async function readFileState(fs: FileApi, absolutePath: string): Promise<LocalPathState> {
  if (!(await fs.exists(absolutePath))) return ABSENT
  return { exists: true, hash: sha256Hex(await fs.readFileBytes(absolutePath)) }
}

export function assertRecoveryRunId(value: string): string {
  check(isRecoveryIdentity(value), 'invalid selective recovery identity')
  return value
}

export function assertRecoveryBindingId(value: string): string {
  check(isHash(value), 'invalid selective recovery binding')
  return value.toLowerCase()
}

/** The path that a change is about. */
const targetOf = (mutation: PullMutation): string => (mutation.kind === 'rename' ? mutation.newPath : mutation.path)

/** Whether the names differ only in letter case, so that some disks see a single file. */
export function isCaseOnlyRename(mutation: PullMutation): boolean {
  if (mutation.kind !== 'rename') return false
  const { expectedSource, expectedTarget } = mutation
  const [from, to] = [mutation.oldPath, mutation.newPath].map((path) => path.replaceAll('\\', '/').normalize('NFC'))
  return (
    from !== to &&
    from!.toLocaleLowerCase('en-US') === to!.toLocaleLowerCase('en-US') &&
    expectedTarget.exists &&
    sameFileState(expectedTarget, expectedSource)
  )
}

/** Returns the hidden files beside the target in which a change keeps the old and the new content. */
export function artifactPaths(runId: string, mutation: PullMutation) {
  const target = targetOf(mutation)
  const key = sha256Hex(`${runId}:${mutation.operationId}`)
  const hasPreimage = mutation.kind !== 'rename' && mutation.expected.exists
  return {
    preimagePath: hasPreimage ? recoveryPreimagePath(target, key) : null,
    postimagePath: mutation.kind === 'write' ? recoveryPostimagePath(target, key) : null,
    renamePath: isCaseOnlyRename(mutation) ? recoveryRenamePath(target, key) : null,
  }
}

function validateFileState(value: unknown): LocalPathState {
  check(
    isFields(value) && hasExactKeys(value, ['exists', 'hash']) && typeof value['exists'] === 'boolean',
    'selective recovery preimage invalid',
  )
  const { exists, hash } = value
  check(exists ? isHash(hash) : hash === null, 'selective recovery preimage hash invalid')
  return value as unknown as LocalPathState
}

const SYNC_STATUSES: readonly unknown[] = ['synced', 'pending_upload', 'pending_download', 'conflict']
const POSTCONDITION_KEYS = ['kind', 'path', 'vaultId', 'runId', 'operationId']

function validateRecoveryDbPostcondition(value: unknown, runId: string, operationId: string): PullDbPostcondition {
  check(
    isFields(value) && (value['kind'] === 'state_upsert' || value['kind'] === 'state_delete'),
    'selective recovery DB postcondition invalid',
  )
  const isUpsert = value['kind'] === 'state_upsert'
  const keysFit = isUpsert
    ? hasExactKeys(value, [...POSTCONDITION_KEYS, 'localHash'], ['blobId', 'remoteVersion', 'syncStatus'])
    : hasExactKeys(value, POSTCONDITION_KEYS)
  const { path, vaultId, localHash, blobId, remoteVersion, syncStatus } = value
  check(
    keysFit &&
      value['runId'] === runId &&
      value['operationId'] === operationId &&
      isIdentity(vaultId) &&
      typeof path === 'string',
    'selective recovery DB postcondition identity mismatch',
  )
  normalizeSyncPath(path)
  check(
    !isUpsert ||
      (isHash(localHash) &&
        (blobId === undefined || isIdentity(blobId)) &&
        (remoteVersion === undefined || isCount(remoteVersion)) &&
        (syncStatus === undefined || SYNC_STATUSES.includes(syncStatus))),
    'selective recovery DB postcondition shape invalid',
  )
  return value as unknown as PullDbPostcondition
}

const MUTATION_KEYS = ['operationId', 'kind', 'remoteBlobId', 'remoteVersion', 'dbPostcondition']
const KEYS_OF_KIND: Record<PullMutation['kind'], string[]> = {
  write: ['path', 'stagingPath', 'expected', 'desiredPostimageHash'],
  delete: ['path', 'expected'],
  rename: ['oldPath', 'newPath', 'expectedSource', 'expectedTarget', 'desiredPostimageHash'],
}

function validateRecoveryMutation(value: unknown, runId: string, operationId: string): PullMutation {
  check(isFields(value) && value['operationId'] === operationId, 'selective recovery mutation identity mismatch')
  const kind = value['kind'] as PullMutation['kind']
  check(
    Object.hasOwn(KEYS_OF_KIND, kind) &&
      hasExactKeys(value, [...MUTATION_KEYS, ...KEYS_OF_KIND[kind]]) &&
      isIdentity(value['remoteBlobId']) &&
      isCount(value['remoteVersion']),
    'selective recovery mutation shape invalid',
  )
  const after = validateRecoveryDbPostcondition(value['dbPostcondition'], runId, operationId)
  const desired = value['desiredPostimageHash']
  const leavesDesired = after.kind === 'state_upsert' && after.localHash === desired
  if (kind === 'rename') {
    const { oldPath, newPath } = value
    check(
      typeof oldPath === 'string' && typeof newPath === 'string' && isHash(desired),
      'selective recovery rename shape invalid',
    )
    normalizeSyncPath(oldPath)
    normalizeSyncPath(newPath)
    const source = validateFileState(value['expectedSource'])
    const target = validateFileState(value['expectedTarget'])
    // The file may have changes that are not sent yet, and its row has the hash of what was sent.
    const isMoved = after.kind === 'state_upsert' && after.path === newPath
    check(isMoved, 'selective recovery rename postcondition mismatch')
    check(
      desired === source.hash && (!target.exists || sameFileState(target, source)),
      'selective recovery rename preimage mismatch',
    )
    return value as unknown as PullMutation
  }
  const { path, stagingPath } = value
  check(typeof path === 'string', 'selective recovery mutation path invalid')
  normalizeSyncPath(path)
  validateFileState(value['expected'])
  check(after.path === path, 'selective recovery DB path mismatch')
  if (kind === 'write') {
    check(typeof stagingPath === 'string' && isHash(desired), 'selective recovery write shape invalid')
    normalizeSyncPath(stagingPath)
    check(leavesDesired, 'selective recovery write postcondition mismatch')
  } else {
    check(after.kind === 'state_delete', 'selective recovery delete postcondition mismatch')
  }
  return value as unknown as PullMutation
}

const RUN_PHASES: readonly unknown[] = ['started', 'mutating', 'recovery_required', 'succeeded', 'retired']
const RUN_KEYS = ['version', 'runId', 'bindingFingerprint', 'endpointKind', 'phase', 'startedAt', 'updatedAt']

export function validateRecoveryRunHeader(value: unknown): RecoveryRunHeader {
  check(isFields(value) && hasExactKeys(value, RUN_KEYS, ['setupId']), 'selective recovery run header invalid')
  const { endpointKind, setupId, startedAt, updatedAt } = value
  check(
    value['version'] === 1 &&
      isRecoveryIdentity(value['runId']) &&
      isHash(value['bindingFingerprint']) &&
      RUN_PHASES.includes(value['phase']) &&
      isCount(startedAt) &&
      isCount(updatedAt) &&
      (endpointKind === 'provisional'
        ? isRecoveryIdentity(setupId)
        : endpointKind === 'active' && setupId === undefined),
    'selective recovery run header shape invalid',
  )
  return value as unknown as RecoveryRunHeader
}

const OPERATION_PHASES: readonly unknown[] = [
  'prepared',
  'publishing',
  'published',
  'db_committed',
  'retired',
  'review_required',
]
const OPERATION_KEYS = ['operationId', 'mutation', 'phase', 'preimagePath', 'postimagePath', 'createdAt', 'updatedAt']
const RETIREMENT_REASONS: readonly unknown[] = ['committed', 'compensated', 'aborted']

export function validateRecoveryOperation(value: unknown, { runId }: RecoveryRunHeader): RecoveryOperation {
  check(
    isFields(value) &&
      hasExactKeys(value, OPERATION_KEYS, ['outcome', 'stageClaimedAt', 'error', 'retirement']) &&
      isHash(value['operationId']) &&
      OPERATION_PHASES.includes(value['phase']),
    'selective recovery operation shape invalid',
  )
  const { operationId, phase, createdAt, updatedAt, error, stageClaimedAt, outcome, retirement } = value
  check(isCount(createdAt) && isCount(updatedAt), 'selective recovery operation timestamp invalid')
  check(
    error === undefined || (typeof error === 'string' && ERROR_NAME.test(error)),
    'selective recovery operation error invalid',
  )
  const mutation = validateRecoveryMutation(value['mutation'], runId, operationId)
  check(
    stageClaimedAt === undefined || (mutation.kind === 'write' && isCount(stageClaimedAt)),
    'selective recovery stage ownership proof invalid',
  )
  if (outcome !== undefined) {
    check(
      isFields(outcome) &&
        hasExactKeys(outcome, ['operationId', 'postimage']) &&
        outcome['operationId'] === operationId,
      'selective recovery outcome identity mismatch',
    )
    check(
      sameFileState(validateFileState(outcome['postimage']), desiredPostimageState(mutation)),
      'selective recovery outcome postimage mismatch',
    )
  }
  check(
    retirement === undefined ||
      (isFields(retirement) &&
        hasExactKeys(retirement, ['reason', 'at']) &&
        RETIREMENT_REASONS.includes(retirement['reason']) &&
        retirement['at'] === updatedAt),
    'selective recovery retirement invalid',
  )
  const reason = isFields(retirement) ? retirement['reason'] : undefined
  check((phase === 'retired') === (retirement !== undefined), 'selective recovery retirement proof missing')
  check(reason !== 'committed' || outcome, 'selective recovery committed retirement outcome missing')
  check(reason !== 'aborted' || !outcome, 'selective recovery aborted retirement cannot have an outcome')
  check((phase !== 'published' && phase !== 'db_committed') || outcome, 'selective recovery published outcome missing')
  const { preimagePath, postimagePath } = artifactPaths(runId, mutation)
  check(
    value['preimagePath'] === preimagePath &&
      value['postimagePath'] === postimagePath &&
      (mutation.kind !== 'write' || mutation.stagingPath === pullStagingPath(mutation.path, operationId)),
    'selective recovery artifact identity mismatch',
  )
  return value as unknown as RecoveryOperation
}

export function validateRecoveryJournal(value: unknown): RecoveryRunJournal {
  check(isFields(value) && Object.hasOwn(value, 'operations'), 'selective recovery journal invalid')
  const { operations, ...rest } = value
  const header = validateRecoveryRunHeader(rest)
  check(isFields(operations), 'selective recovery operations invalid')
  for (const [key, given] of Object.entries(operations)) {
    const { operationId, phase } = validateRecoveryOperation(given, header)
    check(operationId === key, 'selective recovery operation identity mismatch')
    check(
      phase === 'retired' || (header.phase !== 'succeeded' && header.phase !== 'retired'),
      'selective recovery terminal run has active operations',
    )
  }
  return value as unknown as RecoveryRunJournal
}

/** Whether the sync state of a change was committed, and still stands. */
export async function hasPullOperationCommit(db: Scope, postcondition: PullDbPostcondition): Promise<boolean> {
  const { runId, operationId, vaultId, path } = postcondition
  const receipts = await db.query(
    'SELECT 1 FROM sync_pull_operation_commits WHERE run_id = ? AND operation_id = ? AND vault_id = ?',
    [runId, operationId, vaultId],
  )
  if (receipts.length === 0) return false
  const [row] = await db.query(
    'SELECT blob_id, remote_version, local_hash, sync_status FROM sync_state WHERE file_path = ? AND vault_id = ?',
    [path, vaultId],
  )
  if (postcondition.kind === 'state_delete') return !row
  const { localHash, blobId, remoteVersion, syncStatus } = postcondition
  return (
    row?.['local_hash'] === localHash &&
    (blobId === undefined || row['blob_id'] === blobId) &&
    (remoteVersion === undefined || Number(row['remote_version']) === remoteVersion) &&
    (syncStatus === undefined || row['sync_status'] === syncStatus)
  )
}

const ERROR_NAME = /^[A-Za-z0-9_:-]{1,200}$/

export function recoveryErrorName(error: unknown): string {
  return error instanceof Error && ERROR_NAME.test(error.name) ? error.name : 'recovery_error'
}

/** The most precise reason survives. */
export const toSelectiveRecoveryRequiredError = (code: string, error: unknown): SyncSelectiveRecoveryRequiredError =>
  error instanceof SyncSelectiveRecoveryRequiredError
    ? error
    : new SyncSelectiveRecoveryRequiredError(code, { cause: error })
