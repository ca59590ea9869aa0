import { requireUuidV4, type SyncScope, validateSyncScope } from '#shared/sync/binding/index.ts'
import { hasExactFields, isIntegerIn, isSameScope, isSha256Hex, refuse, SYNC_PROTOCOL_ID } from './rules.ts'

export const INTEGRITY_PAGE_LIMIT = 20

/** A revision whose stored object the service can't serve intact. */
export interface IntegrityIssue {
  revision: number
  itemId: string
  ciphertextBytes: number
  ciphertextSha256: string
  reason: 'missing' | 'size_mismatch'
}

export interface IntegrityPage {
  protocol: typeof SYNC_PROTOCOL_ID
  scope: SyncScope
  afterRevision: number
  throughRevision: number
  /** The number of all such revisions of the vault. */
  unresolved: number
  hasMore: boolean
  issues: IntegrityIssue[]
}

function refuseIntegrity(): never {
  return refuse('integrity', 'invalid integrity page')
}

const ISSUE_FIELDS = ['revision', 'itemId', 'ciphertextBytes', 'ciphertextSha256', 'reason'] as const

function parseIssue(value: unknown, previousRevision: number, maxCiphertextBytes: number): IntegrityIssue {
  if (!hasExactFields(value, ISSUE_FIELDS)) return refuseIntegrity()
  const { revision, ciphertextBytes, ciphertextSha256, reason } = value
  if (!isIntegerIn(revision, previousRevision + 1)) return refuseIntegrity()
  const itemId = requireUuidV4(value.itemId, 'id')
  if (!isIntegerIn(ciphertextBytes, 1, maxCiphertextBytes) || !isSha256Hex(ciphertextSha256)) return refuseIntegrity()
  if (reason !== 'missing' && reason !== 'size_mismatch') return refuseIntegrity()
  return { revision, itemId, ciphertextBytes, ciphertextSha256, reason }
}

const PAGE_FIELDS = [
  'protocol',
  'scope',
  'afterRevision',
  'throughRevision',
  'unresolved',
  'hasMore',
  'issues',
] as const

export function parseIntegrityPage(
  value: unknown,
  expectedScope: SyncScope,
  afterRevision: number,
  limit: number,
  maxCiphertextBytes: number,
): IntegrityPage {
  if (
    !isIntegerIn(afterRevision, 0) ||
    !isIntegerIn(limit, 1, INTEGRITY_PAGE_LIMIT) ||
    !isIntegerIn(maxCiphertextBytes, 1) ||
    !hasExactFields(value, PAGE_FIELDS)
  ) {
    return refuseIntegrity()
  }
  const scope = validateSyncScope(value.scope)
  const { throughRevision, unresolved, hasMore, issues: values } = value
  if (value.protocol !== SYNC_PROTOCOL_ID || !isSameScope(scope, expectedScope)) return refuseIntegrity()
  if (value.afterRevision !== afterRevision || typeof hasMore !== 'boolean') return refuseIntegrity()
  if (!Array.isArray(values) || values.length > limit || (hasMore && values.length !== limit)) return refuseIntegrity()
  if (!isIntegerIn(unresolved, values.length)) return refuseIntegrity()

  let previousRevision = afterRevision
  const issues = values.map((issue) => {
    const parsed = parseIssue(issue, previousRevision, maxCiphertextBytes)
    previousRevision = parsed.revision
    return parsed
  })
  if (throughRevision !== previousRevision) return refuseIntegrity()
  return {
    protocol: SYNC_PROTOCOL_ID,
    scope,
    afterRevision,
    throughRevision: previousRevision,
    unresolved,
    hasMore,
    issues,
  }
}
