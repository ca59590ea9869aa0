import { sha256Hex } from '#shared/sync/sha256.ts'

/** Depends on the order of the fields, which must be kept when such a value is stored. */
export const jsonDigest = (value: unknown): string => sha256Hex(JSON.stringify(value))

export const isSameJson = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b)

/** Freezes the value and all that it holds. */
export function deepFreeze<T>(value: T): T {
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value)
    Object.values(value).forEach(deepFreeze)
  }
  return value
}
