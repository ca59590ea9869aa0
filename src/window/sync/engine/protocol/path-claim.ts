import { requireExactFields } from '#shared/sync/binding/index.ts'
import { type ItemType, refuse, requireSha256Hex } from './rules.ts'

const MAX_ANCESTORS = 63

/** Lets the service keep two files from one path without learning the path. The outermost folder comes first. */
export interface PathClaim {
  leaf: string
  ancestors: string[]
}

export function parsePathClaim(value: unknown): PathClaim {
  const fields = requireExactFields(value, ['leaf', 'ancestors'], 'pathClaim')
  const leaf = requireSha256Hex(fields.leaf, 'pathClaim.leaf')
  if (!Array.isArray(fields.ancestors) || fields.ancestors.length > MAX_ANCESTORS) {
    refuse('pathClaim.ancestors', 'bounded ancestors required')
  }
  const ancestors = (fields.ancestors as unknown[]).map((entry) => requireSha256Hex(entry, 'pathClaim.ancestor'))
  if (new Set([leaf, ...ancestors]).size !== ancestors.length + 1) refuse('pathClaim', 'duplicate commitment')
  return { leaf, ancestors }
}

export function parseItemPathClaim(value: unknown, itemType: ItemType): PathClaim | null {
  if (itemType === 'file') return parsePathClaim(value)
  return value === null ? null : refuse('pathClaim', 'state has no filesystem path')
}
