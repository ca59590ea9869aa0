import { requireExactFields, requireIntegerInRange, requireUuidV4, type SyncScope } from '#shared/sync/binding/index.ts'
import { requireCanonicalBase64 } from './canonical-base64.ts'
import { parseItemPathClaim, type PathClaim } from './path-claim.ts'
import {
  fieldOf,
  type ItemType,
  MAX_INTEGER,
  type ProtocolLimits,
  refuse,
  requireItemType,
  requireLimits,
  requireProtocol,
  requireScope,
  requireSha256Hex,
  SYNC_PROTOCOL_ID,
} from './rules.ts'

interface ChangeFields {
  revision: number
  itemId: string
  itemType: ItemType
  /** The item's previous revision; 0 when a put creates the item. */
  parentRevision: number
  operationId: string
}

export type PutChange = ChangeFields & {
  kind: 'put'
  ciphertextBytes: number
  ciphertextSha256: string
  metadataCiphertext: string
  pathClaim: PathClaim | null
}
type DeleteChange = ChangeFields & { kind: 'delete' }
/** A change of a cloud vault, which creates one revision. */
export type SyncChange = PutChange | DeleteChange

export interface ChangesPage {
  protocol: typeof SYNC_PROTOCOL_ID
  scope: SyncScope
  afterCursor: number
  throughCursor: number
  headRevision: number
  /** The lowest cursor that the service still serves. */
  minCursor: number
  hasMore: boolean
  changes: SyncChange[]
}

export interface ExpectedChanges {
  scope: SyncScope
  afterCursor: number
  limit: number
}

const CHANGE_FIELDS = ['revision', 'itemId', 'itemType', 'parentRevision', 'operationId', 'kind']
const PUT_FIELDS = [...CHANGE_FIELDS, 'ciphertextBytes', 'ciphertextSha256', 'metadataCiphertext', 'pathClaim']

export function parseChange(value: unknown, headRevision: number, limits: ProtocolLimits): SyncChange {
  requireLimits(limits)
  requireIntegerInRange(headRevision, 1, MAX_INTEGER, 'headRevision')
  const kind = fieldOf(value, 'kind')
  const isPut = kind === 'put'
  const fields = requireExactFields(value, isPut ? PUT_FIELDS : CHANGE_FIELDS, 'change')
  const revision = requireIntegerInRange(fields.revision, 1, headRevision, 'change.revision')
  const parentRevision = requireIntegerInRange(
    fields.parentRevision,
    isPut ? 0 : 1,
    revision - 1,
    'change.parentRevision',
  )
  const itemId = requireUuidV4(fields.itemId, 'change.itemId')
  const operationId = requireUuidV4(fields.operationId, 'change.operationId')
  const itemType = requireItemType(fields.itemType, 'change.itemType')
  const common = { revision, itemId, itemType, parentRevision, operationId }
  if (kind === 'delete') return { ...common, kind }
  if (!isPut) return refuse('change.kind', 'unsupported mutation')
  return {
    ...common,
    kind: 'put',
    ciphertextBytes: requireIntegerInRange(
      fields.ciphertextBytes,
      1,
      limits.maxCiphertextBytes,
      'change.ciphertextBytes',
    ),
    ciphertextSha256: requireSha256Hex(fields.ciphertextSha256, 'change.ciphertextSha256'),
    metadataCiphertext: requireCanonicalBase64(
      fields.metadataCiphertext,
      limits.maxMetadataBytes,
      'change.metadataCiphertext',
    ),
    pathClaim: parseItemPathClaim(fields.pathClaim, itemType),
  }
}

function parseChanges(values: unknown[], afterCursor: number, headRevision: number, limits: ProtocolLimits) {
  const operations = new Set<string>()
  const latest = new Map<string, SyncChange>()
  return values.map((value, index) => {
    const change = parseChange(value, headRevision, limits)
    if (change.revision !== afterCursor + index + 1) refuse('change.revision', 'noncontiguous coverage')
    if (operations.has(change.operationId)) refuse('change.operationId', 'duplicate operation')
    const previous = latest.get(change.itemId)
    if (previous && (previous.revision !== change.parentRevision || previous.itemType !== change.itemType)) {
      refuse('change.parentRevision', 'inconsistent item ancestry')
    }
    operations.add(change.operationId)
    latest.set(change.itemId, change)
    return change
  })
}

const PAGE_FIELDS = [
  'protocol',
  'scope',
  'afterCursor',
  'throughCursor',
  'headRevision',
  'minCursor',
  'hasMore',
  'changes',
]

export function parseChangesPage(value: unknown, expected: ExpectedChanges, limits: ProtocolLimits): ChangesPage {
  requireLimits(limits)
  requireIntegerInRange(expected.afterCursor, 0, MAX_INTEGER, 'expected.afterCursor')
  requireIntegerInRange(expected.limit, 1, 100, 'expected.limit')
  const fields = requireExactFields(value, PAGE_FIELDS, 'page')
  requireProtocol(fields.protocol)
  const scope = requireScope(fields.scope, expected.scope)
  const afterCursor = requireIntegerInRange(fields.afterCursor, 0, MAX_INTEGER, 'afterCursor')
  if (afterCursor !== expected.afterCursor) refuse('afterCursor', 'response does not match requested cursor')
  const headRevision = requireIntegerInRange(fields.headRevision, afterCursor, MAX_INTEGER, 'headRevision')
  const throughCursor = requireIntegerInRange(fields.throughCursor, afterCursor, headRevision, 'throughCursor')
  const minCursor = requireIntegerInRange(fields.minCursor, 0, afterCursor, 'minCursor')
  const hasMore = throughCursor < headRevision
  if (fields.hasMore !== hasMore) refuse('hasMore', 'inconsistent page boundary')
  const { changes } = fields
  const count = throughCursor - afterCursor
  if (!Array.isArray(changes) || changes.length !== count || count > expected.limit) {
    return refuse('changes', 'missing or excessive coverage')
  }
  if (hasMore && count !== expected.limit) refuse('changes', 'missing or excessive coverage')
  return {
    protocol: SYNC_PROTOCOL_ID,
    scope,
    afterCursor,
    throughCursor,
    headRevision,
    minCursor,
    hasMore,
    changes: parseChanges(changes, afterCursor, headRevision, limits),
  }
}
