import { requireUuidV4, type SyncScope, validateSyncScope } from '#shared/sync/binding/index.ts'
import { parseChange, type PutChange, type SyncChange } from './changes.ts'
import { hasExactFields, isIntegerIn, isSameScope, type ProtocolLimits, refuse, SYNC_PROTOCOL_ID } from './rules.ts'

export const CHECKPOINT_PAGE_LIMIT = 50

/** An item as of the checkpoint's head revision. A deleted one carries its last content, for its metadata. */
export interface CheckpointItem {
  head: SyncChange
  lastPut: PutChange | null
}

/** A page of a cloud vault's items at one revision, ordered by their ids. */
export interface CheckpointPage {
  protocol: typeof SYNC_PROTOCOL_ID
  scope: SyncScope
  headRevision: number
  /** The last id of the previous page, or "". */
  afterItemId: string
  throughItemId: string
  totalItems: number
  hasMore: boolean
  items: CheckpointItem[]
}

export interface ExpectedCheckpoint {
  scope: SyncScope
  headRevision: number
  afterItemId: string
  limit: number
}

function refuseCheckpoint(): never {
  return refuse('checkpoint', 'invalid or changed snapshot')
}

function parseLastPut(value: unknown, head: SyncChange, headRevision: number, limits: ProtocolLimits) {
  if (head.kind === 'put') return value === null ? null : refuseCheckpoint()
  if (value === null) return refuseCheckpoint()
  const lastPut = parseChange(value, headRevision, limits)
  if (
    lastPut.kind !== 'put' ||
    lastPut.itemId !== head.itemId ||
    lastPut.itemType !== head.itemType ||
    lastPut.revision > head.parentRevision ||
    lastPut.operationId === head.operationId
  ) {
    return refuseCheckpoint()
  }
  return lastPut
}

function parseItems(values: unknown[], afterItemId: string, headRevision: number, limits: ProtocolLimits) {
  const revisions = new Set<number>()
  const operations = new Set<string>()
  let previousId = afterItemId
  return values.map((value): CheckpointItem => {
    if (!hasExactFields(value, ['head', 'lastPut'])) return refuseCheckpoint()
    const head = parseChange(value.head, headRevision, limits)
    if (head.itemId <= previousId || revisions.has(head.revision) || operations.has(head.operationId)) {
      return refuseCheckpoint()
    }
    previousId = head.itemId
    revisions.add(head.revision)
    operations.add(head.operationId)
    return { head, lastPut: parseLastPut(value.lastPut, head, headRevision, limits) }
  })
}

const PAGE_FIELDS = [
  'protocol',
  'scope',
  'headRevision',
  'afterItemId',
  'throughItemId',
  'totalItems',
  'hasMore',
  'items',
] as const

export function parseCheckpointPage(
  value: unknown,
  expected: ExpectedCheckpoint,
  limits: ProtocolLimits,
): CheckpointPage {
  const expectedScope = validateSyncScope(expected.scope)
  const { headRevision, afterItemId, limit } = expected
  if (!isIntegerIn(headRevision, 0) || !isIntegerIn(limit, 1, CHECKPOINT_PAGE_LIMIT)) return refuseCheckpoint()
  if (afterItemId !== '') requireUuidV4(afterItemId, 'id')

  if (!hasExactFields(value, PAGE_FIELDS)) return refuseCheckpoint()
  const { totalItems, hasMore } = value
  if (value.protocol !== SYNC_PROTOCOL_ID || value.headRevision !== headRevision) return refuseCheckpoint()
  if (value.afterItemId !== afterItemId) return refuseCheckpoint()
  const scope = validateSyncScope(value.scope)
  if (!isSameScope(scope, expectedScope) || typeof hasMore !== 'boolean') return refuseCheckpoint()
  if (!isIntegerIn(totalItems, 0, headRevision) || !Array.isArray(value.items)) return refuseCheckpoint()
  const count = value.items.length
  if (count > limit || count > totalItems) return refuseCheckpoint()
  if (hasMore && (count !== limit || count === totalItems)) return refuseCheckpoint()

  const items = parseItems(value.items, afterItemId, headRevision, limits)
  const throughItemId = items.at(-1)?.head.itemId ?? afterItemId
  if (value.throughItemId !== throughItemId) return refuseCheckpoint()
  if (afterItemId === '' && !hasMore && count !== totalItems) return refuseCheckpoint()
  return {
    protocol: SYNC_PROTOCOL_ID,
    scope,
    headRevision,
    afterItemId,
    throughItemId,
    totalItems,
    hasMore,
    items,
  }
}
