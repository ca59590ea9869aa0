import { FoundationProtocolError } from './errors.ts'

const UUID_V4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/
const SHORT_VAULT_ID = /^vault_[0-9a-f]{32}$/

/** In the one spelling that all sides use: lower case, with hyphens. */
export const isUuidV4 = (value: unknown): value is string => typeof value === 'string' && UUID_V4.test(value)

/** The value, if it is a plain record with exactly these fields. */
export function requireExactFields(value: unknown, fields: readonly string[], label: string): Record<string, unknown> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new FoundationProtocolError(label, 'object required')
  }
  const prototype: unknown = Object.getPrototypeOf(value)
  if (prototype !== Object.prototype && prototype !== null) {
    throw new FoundationProtocolError(label, 'plain object required')
  }
  const own = Reflect.ownKeys(value)
  if (own.length !== fields.length || !fields.every((field) => Object.hasOwn(value, field))) {
    throw new FoundationProtocolError(label, 'unexpected or missing field')
  }
  return value as Record<string, unknown>
}

export function requireIntegerInRange(value: unknown, min: number, max: number, label: string): number {
  if (!Number.isSafeInteger(value) || (value as number) < min || (value as number) > max) {
    throw new FoundationProtocolError(label, 'integer outside allowed range')
  }
  return value as number
}

export function requireUuidV4(value: unknown, label = 'id'): string {
  if (!isUuidV4(value)) throw new FoundationProtocolError(label, 'canonical UUIDv4 required')
  return value
}

export function requireVaultId(value: unknown): string {
  if (typeof value === 'string' && SHORT_VAULT_ID.test(value)) return value
  return requireUuidV4(value, 'scope.vaultId')
}
