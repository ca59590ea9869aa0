import { refuse } from './rules.ts'

const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'

/** How many bytes the text decodes to, if it is the one standard form of these bytes; else null. */
function canonicalLength(text: string): number | null {
  const padding = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0
  // The last letter before the padding carries bits that belong to no byte.
  const unusedBits = [0, 0b11, 0b1111][padding]!
  if (LETTERS.indexOf(text.charAt(text.length - padding - 1)) & unusedBits) return null
  return (text.length / 4) * 3 - padding
}

/** The decoded length of a canonical text of at most `maxBytes` bytes, or null for any other value. */
export function canonicalBase64Length(value: unknown, maxBytes: number): number | null {
  if (typeof value !== 'string' || !value || value.length % 4 || value.length > Math.ceil(maxBytes / 3) * 4) return null
  if (!/^[A-Za-z0-9+/]+={0,2}$/.test(value)) return null
  const length = canonicalLength(value)
  return length !== null && length <= maxBytes ? length : null
}

export function requireCanonicalBase64(
  value: unknown,
  maxBytes: number,
  field = 'mutation.metadataCiphertext',
): string {
  if (canonicalBase64Length(value, maxBytes) === null) refuse(field, 'bounded canonical base64 required')
  return value as string
}
