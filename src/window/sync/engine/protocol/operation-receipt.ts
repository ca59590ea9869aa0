import { requireExactFields, requireIntegerInRange, requireUuidV4, type SyncScope } from '#shared/sync/binding/index.ts'
import {
  fieldOf,
  MAX_INTEGER,
  refuse,
  requireProtocol,
  requireScope,
  requireSha256Hex,
  SYNC_PROTOCOL_ID,
} from './rules.ts'

const REJECTION_REASONS = [
  'epoch_mismatch',
  'vault_disabled',
  'stale_revision',
  'item_type_mismatch',
  'candidate_unavailable',
  'object_unavailable',
  'quota_exceeded',
  'path_occupied',
] as const

export type RejectionReason = (typeof REJECTION_REASONS)[number]

interface ReceiptFields {
  protocol: typeof SYNC_PROTOCOL_ID
  scope: SyncScope
  operationId: string
  requestDigest: string
}

type AcceptedReceipt = ReceiptFields & { outcome: 'accepted'; revision: number }
type RejectedReceipt = ReceiptFields & {
  outcome: 'rejected'
  reason: RejectionReason
  /** The item's revision at the service. */
  currentRevision: number
  requiredEpoch: number
}
export type OperationReceipt = AcceptedReceipt | RejectedReceipt

export interface PendingOperation {
  scope: SyncScope
  operationId: string
  requestDigest: string
  expectedRevision: number
}

const COMMON_FIELDS = ['protocol', 'scope', 'operationId', 'requestDigest', 'outcome']

export function parseReceipt(value: unknown, pending: PendingOperation): OperationReceipt {
  const accepted = fieldOf(value, 'outcome') === 'accepted'
  const ownFields = accepted ? ['revision'] : ['reason', 'currentRevision', 'requiredEpoch']
  const fields = requireExactFields(value, [...COMMON_FIELDS, ...ownFields], 'receipt')
  requireProtocol(fields.protocol)
  const scope = requireScope(fields.scope, pending.scope)
  const operationId = requireUuidV4(fields.operationId, 'operationId')
  const requestDigest = requireSha256Hex(fields.requestDigest, 'requestDigest')
  if (operationId !== pending.operationId || requestDigest !== pending.requestDigest) {
    refuse('receipt', 'response does not match pending request')
  }
  requireIntegerInRange(pending.expectedRevision, 0, MAX_INTEGER, 'expectedRevision')
  const common = { protocol: SYNC_PROTOCOL_ID, scope, operationId, requestDigest } as const

  if (accepted) {
    const revision = requireIntegerInRange(fields.revision, 1, MAX_INTEGER, 'revision')
    if (revision <= pending.expectedRevision) refuse('revision', 'acceptance must follow its parent')
    return { ...common, outcome: 'accepted', revision }
  }
  const reason = REJECTION_REASONS.find((known) => known === fields.reason)
  if (fields.outcome !== 'rejected' || !reason) return refuse('outcome', 'unsupported receipt outcome')
  const currentRevision = requireIntegerInRange(fields.currentRevision, 0, MAX_INTEGER, 'currentRevision')
  const requiredEpoch = requireIntegerInRange(fields.requiredEpoch, 1, MAX_INTEGER, 'requiredEpoch')
  if ((reason === 'epoch_mismatch') === (requiredEpoch === scope.epoch)) {
    refuse('requiredEpoch', 'inconsistent rejection epoch')
  }
  return { ...common, outcome: 'rejected', reason, currentRevision, requiredEpoch }
}
