/** Returns where something comes next; positions must not go back. Each search then runs over the text once. */
export function nextOf(text: string, searched: string): (from: number) => number {
  let at = -1
  return (from) => {
    if (at < from) {
      at = text.indexOf(searched, from)
      if (at < 0) at = Infinity
    }
    return at
  }
}

export function isEscaped(text: string, at: number): boolean {
  let backslashes = 0
  while (text[at - 1 - backslashes] === '\\') backslashes++
  return backslashes % 2 === 1
}

export interface MathMatch {
  from: number
  to: number
  source: string
  display: boolean
}

/**
 * Calls back for each "$...$" and "$$...$$" that begins in a range, in order; the text of one begins no other.
 * Returns the position of a "$$" that nothing closes.
 */
export function matchMath(text: string, from: number, to: number, found: (math: MathMatch) => void): number | null {
  const nextDollar = nextOf(text, '$')
  let open: number | null = null
  let at = nextDollar(from)
  while (at < to) {
    if (text[at + 1] === '$' && open === null) {
      const close = text.indexOf('$$', at + 2)
      if (close >= 0) {
        found({ from: at, to: close + 2, source: text.slice(at + 2, close), display: true })
        at = nextDollar(close + 2)
        continue
      }
      open = at
    }
    const close = inlineMathEnd(text, at)
    if (close.found) found({ from: at, to: close.at + 1, source: text.slice(at + 1, close.at), display: false })
    at = nextDollar(close.at + (close.found ? 1 : 0))
  }
  return open
}

/** Returns the end of inline math. If it isn't closed, returns where the search for the next one continues. */
function inlineMathEnd(text: string, open: number): { found: boolean; at: number } {
  const first = text[open + 1]
  if (first === undefined || first === '$' || /\s/.test(first)) return { found: false, at: open + 1 }
  let at = open + 1
  while (at < text.length && text[at] !== '$' && text[at] !== '\n')
    at += text[at] === '\\' && text[at + 1] !== '\n' ? 2 : 1
  if (text[at] !== '$') return { found: false, at }
  // A price has no formula behind it, and its sign closes none: "$5 and $6".
  const isClosing = !/\s/.test(text[at - 1]!) && !/\d/.test(text[at + 1] ?? '')
  return isClosing ? { found: true, at } : { found: false, at: open + 1 }
}

/** Other marks of Markdown bind more tightly than dollar signs do. */
const boundMarks = /`|\]\(|:\/\//

/** Returns the formula that begins at a position, with its dollar signs, or an empty text if none does. */
export function mathAt(text: string, at: number): string {
  let formula = ''
  matchMath(text, at, at + 1, ({ to, source, display }) => {
    if (display ? source.trim() : !/\s$/.test(source)) formula = text.slice(at, to)
  })
  return isEscaped(text, at) || boundMarks.test(formula) ? '' : formula
}

/**
 * Returns the lines of a formula that fills several lines, up to the end of its last one. The text begins with it, and
 * stands in a paragraph that begins with `before`.
 */
export function mathLinesAt(text: string, before = ''): string {
  const start = /^ {0,3}(?=\$\$)/.exec(text)?.[0].length
  const formula = start === undefined ? '' : mathAt(text, start)
  // The "$$" may also close a formula that begins within a line.
  if (!formula.includes('\n') || matchMath(before, 0, before.length, () => {}) !== null) return ''
  const end = text.indexOf('\n', start! + formula.length)
  return end < 0 ? text : text.slice(0, end)
}
