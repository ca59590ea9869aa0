import {
  FoundationProtocolError,
  requireIntegerInRange,
  type SyncScope,
  validateSyncScope,
} from '#shared/sync/binding/index.ts'

export const SYNC_PROTOCOL_ID = 'yorv-sync-foundation/1'

/** The largest ciphertext, and the largest metadata after decoding, that a message may announce. */
export interface ProtocolLimits {
  maxCiphertextBytes: number
  maxMetadataBytes: number
}

/** 10 MiB and the 28 bytes that sealing adds. */
export const ENGINE_LIMITS: Readonly<ProtocolLimits> = { maxCiphertextBytes: 10_485_788, maxMetadataBytes: 32_768 }

export const MAX_INTEGER = Number.MAX_SAFE_INTEGER

export type ItemType = 'file' | 'state'

export function refuse(field: string, reason: string): never {
  throw new FoundationProtocolError(field, reason)
}

/** The field of a value that may be anything. */
export const fieldOf = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[name] : undefined

/** For messages that refuse whatever is wrong with them in one way. */
export function hasExactFields<Name extends string>(
  value: unknown,
  names: readonly Name[],
): value is Record<Name, unknown> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false
  return Object.keys(value).length === names.length && names.every((name) => Object.hasOwn(value, name))
}

export const isSha256Hex = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)

export const isIntegerIn = (value: unknown, min: number, max = MAX_INTEGER): value is number =>
  Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max

export function requireSha256Hex(value: unknown, field: string): string {
  return isSha256Hex(value) ? value : refuse(field, 'SHA256 hex required')
}

export function requireProtocol(value: unknown): void {
  if (value !== SYNC_PROTOCOL_ID) refuse('protocol', 'unsupported protocol')
}

export function requireItemType(value: unknown, field: string): ItemType {
  return value === 'file' || value === 'state' ? value : refuse(field, 'unsupported item type')
}

export function requireLimits({ maxCiphertextBytes, maxMetadataBytes }: ProtocolLimits): void {
  requireIntegerInRange(maxCiphertextBytes, 1, MAX_INTEGER, 'limits.maxCiphertextBytes')
  requireIntegerInRange(maxMetadataBytes, 1, 1_048_576, 'limits.maxMetadataBytes')
}

export const isSameScope = (a: SyncScope, b: SyncScope): boolean => a.vaultId === b.vaultId && a.epoch === b.epoch

export function requireScope(value: unknown, expected: SyncScope): SyncScope {
  const scope = validateSyncScope(value)
  return isSameScope(scope, expected) ? scope : refuse('scope', 'response belongs to another binding')
}
