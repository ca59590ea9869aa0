import { RegExpCursor } from '@codemirror/search'
import type { Text } from '@codemirror/state'

/** In Vim, only "\n" leads into the next line. In JavaScript, so do "\s" and "[^a]", and "\s\+$" would join lines. */
export function keepWithinLines(query: RegExp): RegExp {
  let isInSet = false
  const source = query.source
    // What the vim layer makes of "\<" and "\>".
    .replaceAll(String.raw`(?<=[^\w]|^)(?=[\w])`, String.raw`(?<!\w)(?=\w)`)
    .replaceAll(String.raw`(?<=[\w])(?=[^\w]|$)`, String.raw`(?<=\w)(?!\w)`)
    .replaceAll(/\\[^]|\[\^?\]?|\]/g, (part) => {
      if (part === ']' || (isInSet && /^\[.*\]/.test(part))) isInSet = false
      else if (part.startsWith('[') && !isInSet) {
        isInSet = true
        // A "]" at its beginning belongs to the set.
        return part.replace('^', String.raw`^\n`).replace(']', String.raw`\]`)
      }
      if (part === String.raw`\s`) return isInSet ? String.raw` \t` : String.raw`[ \t]`
      if (!isInSet && /\\[DW]/.test(part)) return String.raw`[^\n${part.toLowerCase()}]`
      return part
    })
  return new RegExp(source, query.flags)
}

interface Match {
  from: number
  to: number
  match: RegExpExecArray
}

/**
 * Returns the first match from a place on. The search begins with the line, or "^" and "\<" would also match in the
 * middle of a word.
 */
export function matchFrom(doc: Text, { source, ignoreCase }: RegExp, start: number): Match | null {
  if (start > doc.length) return null
  const pattern = source.replaceAll(/(\\.|\{(?:\d+(?:,\d*)?|,\d+)\})|[{}]/g, (sign, known) => known ?? `\\${sign}`)
  const cursor = new RegExpCursor(doc, pattern, { ignoreCase }, doc.lineAt(start).from)
  const isHalfLetter = /^[\uDC00-\uDFFF]/.test(doc.sliceString(start, start + 1))
  Object.assign(cursor, { matchPos: start + (isHalfLetter ? 1 : 0) })
  const { done, value } = cursor.next()
  return done ? null : { ...value, match: value.match }
}
