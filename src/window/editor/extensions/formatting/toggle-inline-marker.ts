import { EditorSelection, Text, type ChangeSpec, type EditorState, type SelectionRange } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { linePrefix } from '../setup/line-prefix.ts'
import { emphasisWithin, withinPunctuation } from '../setup/emphasis-edges.ts'
import { unspacedWordAt } from '../setup/unspaced-words.ts'
import {
  holdMarkedWord,
  isInMarkPair,
  isLiteral,
  leaveMarkPair,
  markPairsField,
  openMarkPair,
  crossClosingMark,
} from '../setup/mark-pairs.ts'

export type InlineMarker = '**' | '*' | '_' | '~~' | '==' | '%%' | '`'

interface Stretch {
  from: number
  to: number
}

/**
 * Returns the word at a position. Underscores count as letters, but those around a word are its emphasis. In languages
 * without spaces, a word counts only if the position is inside it, since the next typed word is another one.
 */
function wordAt(state: EditorState, position: number): Stretch | null {
  const [before, after] = [unspacedWordAt(state, position, -1), unspacedWordAt(state, position, 1)]
  if (before || after) return before?.from === after?.from ? before : null
  const word = state.wordAt(position)
  if (!word) return null
  return /^_[^_].*[^_]_$|^_[^_]_$/u.test(state.sliceDoc(word.from, word.to))
    ? { from: word.from + 1, to: word.to - 1 }
    : { from: word.from, to: word.to }
}

const standsAround = (state: EditorState, { from, to }: Stretch, mark: string) =>
  from >= mark.length &&
  state.sliceDoc(from - mark.length, from) === mark &&
  state.sliceDoc(to, to + mark.length) === mark

const isWrapped = (text: string, marker: string) =>
  text.length >= 2 * marker.length && text.startsWith(marker) && text.endsWith(marker)

/** Returns the marks around the text that have to be removed, and those that replace them. */
function remark(state: EditorState, target: Stretch, marker: InlineMarker): { old: string; next: string } {
  const around = (mark: string) => standsAround(state, target, mark)
  const isEmphasis = marker === '*' || marker === '_'
  // Text that is bold and italic loses only one of the two.
  if ((marker === '**' || isEmphasis) && around('***')) return { old: '***', next: isEmphasis ? '**' : '*' }
  if (around(marker)) return { old: marker, next: '' }
  if (marker === '**' && around('_')) return { old: '_', next: '***' }
  if (marker === '_' && around('**')) return { old: '**', next: '***' }
  const inner = marker === '~~' && ['***', '**', '_'].find(around)
  return inner ? { old: inner, next: marker + inner } : { old: '', next: marker }
}

interface Edit {
  changes: ChangeSpec
  range: SelectionRange
}

const directed = ({ anchor, head }: SelectionRange, from: number, to: number) =>
  anchor <= head ? EditorSelection.range(from, to) : EditorSelection.range(to, from)

/**
 * Returns where the words of a line begin. Marks before a list item, quote or heading would turn it into plain text.
 */
function startOfWords(line: string): number {
  const { indent, marker } = linePrefix(line)
  const start = indent.length + marker.length
  return start + /^\s*(?:#{1,6}\s+)?/.exec(line.slice(start))![0].length
}

/** Extends a range by the marks that the last call has put around its first and last line. */
function withOuterMarks({ doc }: EditorState, { from, to }: Stretch, marker: string): Stretch {
  const [first, last] = [doc.lineAt(from), doc.lineAt(to)]
  const [start, end] = [from - marker.length, to + marker.length]
  const lastLine = doc.sliceString(last.from, end)
  return {
    from: start >= first.from && isWrapped(doc.sliceString(start, first.to).trimEnd(), marker) ? start : from,
    to: end <= last.to && isWrapped(lastLine.slice(startOfWords(lastLine)), marker) ? end : to,
  }
}

function toggleLines(state: EditorState, range: SelectionRange, marker: string): Edit {
  const size = marker.length
  const { from, to } = withOuterMarks(state, range, marker)
  const begun = state.doc.lineAt(from)
  let position = from
  let first: number | null = null
  let last = 0
  const lines = state
    .sliceDoc(from, to)
    .split(state.lineBreak)
    .map((line, index) => {
      const before = index ? 0 : from - begun.from
      const start = Math.max(
        startOfWords(state.doc.line(begun.number + index).text) - before,
        line.length - line.trimStart().length,
      )
      const content = line.slice(start).trimEnd()
      if (!content) {
        position += line.length + 1
        return line
      }
      const wraps = !isWrapped(content, marker)
      const next = wraps ? marker + content + marker : content.slice(size, -size)
      const inside = wraps ? size : 0
      first ??= position + start + inside
      last = position + start + next.length - inside
      const changed = line.slice(0, start) + next + line.slice(start + content.length)
      position += changed.length + 1
      return changed
    })
  if (first === null) return { changes: [], range }
  return {
    changes: { from, to, insert: Text.of(lines) },
    range: directed(range, first, last),
  }
}

/** Returns the part of a selection that gets the marks, or already has them. */
function markedPart(state: EditorState, range: SelectionRange, marker: InlineMarker): Stretch {
  const selected = state.sliceDoc(range.from, range.to)
  const text = selected.trim()
  if (!text) return { from: range.from, to: range.from }
  const from = range.from + selected.length - selected.trimStart().length
  const to = from + text.length
  if (isLiteral(marker)) return { from, to }
  const inner = withinPunctuation(text)
  const part = isWrapped(text.slice(inner.from, inner.to), marker)
    ? inner
    : emphasisWithin(text, state.sliceDoc(Math.max(0, from - 2), from), state.sliceDoc(to, to + 2))
  return { from: from + part.from, to: from + part.to }
}

function toggleRange(state: EditorState, range: SelectionRange, marker: InlineMarker): Edit {
  if (state.doc.lineAt(range.from).to < range.to) return toggleLines(state, range, marker)

  let target: Stretch = { from: range.from, to: range.to }
  if (range.empty) {
    const word = wordAt(state, range.from)
    const isShared =
      word && state.selection.ranges.some((other) => other !== range && other.from <= word.to && other.to >= word.from)
    if (word && !isShared) target = word
  } else target = markedPart(state, range, marker)

  const text = state.sliceDoc(target.from, target.to)
  const size = marker.length
  const unwraps = isWrapped(text, marker)
  const { old, next } = unwraps ? { old: '', next: '' } : remark(state, target, marker)
  const inner = unwraps ? { from: target.from + size, to: target.to - size } : target
  const from = target.from - old.length + next.length
  const length = inner.to - inner.from
  const offset = Math.min(Math.max(range.from - inner.from, 0), length)
  return {
    changes: [
      { from: target.from - old.length, to: inner.from, insert: next },
      { from: inner.to, to: target.to + old.length, insert: [...next].toReversed().join('') },
    ],
    range: range.empty ? EditorSelection.cursor(from + offset) : directed(range, from, from + length),
  }
}

/**
 * Returns the words at the cursors if several cursors share a word, which must get its marks only once. Otherwise
 * returns null.
 */
function sharedWords(state: EditorState): Stretch[] | null {
  const words = new Map<number, Stretch>()
  for (const range of state.selection.ranges) {
    const word = range.empty ? wordAt(state, range.from) : null
    if (!word) return null
    words.set(word.from, word)
  }
  return words.size < state.selection.ranges.length ? [...words.values()] : null
}

/** Whether the marks are for words that the user is about to type. */
function opensPair(state: EditorState, marker: InlineMarker): boolean {
  const { main, ranges } = state.selection
  if (ranges.length > 1 || !main.empty || wordAt(state, main.head) || !state.field(markPairsField, false)) return false
  return isInMarkPair(state) || remark(state, main, marker).next === marker
}

/** Returns the length of the word that ends at the only cursor and is about to get marks, or 0. */
function lengthOfMarkedWord(state: EditorState, marker: InlineMarker): number {
  const { main, ranges } = state.selection
  const word = ranges.length === 1 && main.empty ? wordAt(state, main.head) : null
  return word?.to === main.head && remark(state, word, marker).next === marker ? word.to - word.from : 0
}

/**
 * Adds marks around each selection or the word at each cursor, or removes them. If there is no word yet, the first call
 * opens the marks and the next call leaves them.
 */
export function toggleInlineMarker(view: EditorView, marker: InlineMarker): boolean {
  const { state } = view
  if (state.readOnly) return false
  if (leaveMarkPair(view, marker)) return true
  const words = sharedWords(state)
  if (opensPair(state, marker)) {
    if (!crossClosingMark(view, marker)) openMarkPair(view, marker)
  } else if (words) {
    const size = marker.length
    const changes = state.changes(
      words.flatMap((word): ChangeSpec[] =>
        standsAround(state, word, marker)
          ? [
              { from: word.from - size, to: word.from },
              { from: word.to, to: word.to + size },
            ]
          : [
              { from: word.from, insert: marker },
              { from: word.to, insert: marker },
            ],
      ),
    )
    view.dispatch({ changes, selection: state.selection.map(changes, 1), userEvent: 'input.format' })
  } else {
    const length = lengthOfMarkedWord(state, marker)
    view.dispatch(
      state.changeByRange((range) => toggleRange(state, range, marker)),
      { userEvent: 'input.format' },
    )
    if (length) holdMarkedWord(view, marker, length)
  }
  return true
}
