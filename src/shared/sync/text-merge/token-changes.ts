import { diff_match_patch as Differ } from 'diff-match-patch'

/** The tokens of the old text from `start` up to `end` gave way to `insert`. */
export interface TokenChange {
  start: number
  end: number
  insert: string
}

/** Surrogates begin above; a code must stay one character. */
const MAX_DISTINCT_TOKENS = 49_999

/** Writes token lists as strings with one character for each token, so that they can be compared quickly. */
export function createTokenTable(): {
  encode: (tokens: Iterable<string>) => string | null
  decode: (codes: string) => string
} {
  const codes = new Map<string, string>()
  const tokens = new Map<string, string>()
  return {
    /** Null if there are too many different tokens. */
    encode(list) {
      let encoded = ''
      for (const token of list) {
        let code = codes.get(token)
        if (code === undefined) {
          if (codes.size === MAX_DISTINCT_TOKENS) return null
          code = String.fromCharCode(codes.size + 1)
          codes.set(token, code)
          tokens.set(code, token)
        }
        encoded += code
      }
      return encoded
    },
    decode: (encoded) => Array.from(encoded, (code) => tokens.get(code)).join(''),
  }
}

/** So few tokens are compared in milliseconds. A clock would only tell how busy the machine is. */
const ALWAYS_COMPARED = 2000

/** How one encoded text became another. Where long texts run out of time, the changes are larger than needed but still right. */
export function tokenChanges(before: string, after: string, seconds: number): TokenChange[] {
  const differ = new Differ()
  differ.Diff_Timeout = seconds && before.length + after.length <= ALWAYS_COMPARED ? Infinity : seconds
  const changes: TokenChange[] = []
  let position = 0
  let open: TokenChange | null = null
  for (const [kind, run] of differ.diff_main(before, after, false)) {
    if (kind === 0) {
      open = null
      position += run.length
      continue
    }
    if (!open) {
      open = { start: position, end: position, insert: '' }
      changes.push(open)
    }
    if (kind === -1) {
      position += run.length
      open.end = position
    } else {
      open.insert += run
    }
  }
  return changes
}
