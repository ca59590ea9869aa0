import { type SyncScope, validateSyncScope } from '#shared/sync/binding/index.ts'
import { ENGINE_LIMITS, hasExactFields, isIntegerIn, type ProtocolLimits, refuse, SYNC_PROTOCOL_ID } from './rules.ts'

/** What the service says about one cloud vault. */
export interface ServiceDescriptor {
  protocol: typeof SYNC_PROTOCOL_ID
  accountId: string
  /** With the vault's present epoch, which may differ from that of a binding. */
  scope: SyncScope
  headRevision: number
  /** The lowest cursor that the service still serves. */
  minCursor: number
  enabled: boolean
  limits: ProtocolLimits
}

const FIELDS = ['protocol', 'accountId', 'scope', 'headRevision', 'minCursor', 'enabled', 'limits'] as const

function refuseDescriptor(): never {
  return refuse('endpoint', 'invalid service descriptor')
}

/** A service may announce lower limits than the engine's, never higher ones. */
export function parseServiceLimits(value: unknown): ProtocolLimits {
  if (!hasExactFields(value, ['maxCiphertextBytes', 'maxMetadataBytes'])) return refuseDescriptor()
  const { maxCiphertextBytes, maxMetadataBytes } = value
  if (
    !isIntegerIn(maxCiphertextBytes, 1, ENGINE_LIMITS.maxCiphertextBytes) ||
    !isIntegerIn(maxMetadataBytes, 1, ENGINE_LIMITS.maxMetadataBytes)
  ) {
    return refuseDescriptor()
  }
  return { maxCiphertextBytes, maxMetadataBytes }
}

export function parseServiceDescriptor(value: unknown, accountId: string, vaultId: string): ServiceDescriptor {
  if (!hasExactFields(value, FIELDS)) return refuseDescriptor()
  const { headRevision, minCursor, enabled } = value
  if (
    value.protocol !== SYNC_PROTOCOL_ID ||
    value.accountId !== accountId ||
    typeof enabled !== 'boolean' ||
    !isIntegerIn(headRevision, 0) ||
    !isIntegerIn(minCursor, 0, headRevision)
  ) {
    return refuseDescriptor()
  }
  const limits = parseServiceLimits(value.limits)
  const scope = validateSyncScope(value.scope)
  if (scope.vaultId !== vaultId) refuse('endpoint', 'different vault')
  return { protocol: SYNC_PROTOCOL_ID, accountId, scope, headRevision, minCursor, enabled, limits }
}
