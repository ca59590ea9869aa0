import {
  Annotation,
  EditorState,
  StateField,
  Transaction,
  type ChangeSpec,
  type Extension,
  type Text,
} from '@codemirror/state'
import type { TextRange } from '#editor/dialect/index.ts'
import { cleanTaskText, closingFieldsStart, parseTaskLine } from '#shared/markdown/index.ts'
import { isLivePreviewHeld, livePreviewHold, releasesLivePreviewHold } from '../live-preview/index.ts'
import { isInCodeBlock } from '../setup/code-position.ts'

/** How many characters of a task's fields were put behind the typed words. */
export const movedFields = Annotation.define<number>()

/** Where the word begins to which the text at the end belongs, with the space and any comma before it. */
const LAST_WORD = /(?:(?<![,;.:!?])[,;.:!?]+|(?<!\s))\s+\S*$/
const BEGINS_WORD = /^[,;.:!?]*\s+\S/

const fieldsOf = (line: string) =>
  Object.entries(parseTaskLine(line)?.fields ?? {}).filter(([, value]) => value?.length)

/** Whether the words between two places of a task line take a field away from the task. */
function takeField(line: string, from: number, to: number): boolean {
  const before = fieldsOf(line.slice(0, from))
  if (!before.length) return false
  const without = Object.fromEntries(fieldsOf(line.slice(0, from) + line.slice(to)))
  const now = Object.fromEntries(fieldsOf(line))
  return before.some(([name, value]) => String(without[name]) === String(value) && !now[name])
}

interface Move {
  changes: ChangeSpec
  /** How many characters go behind the words. */
  length: number
}

/** After words that went before the fields, Enter begins the next line, too, and parts no task from its fields. */
function leaveFieldsAbove(doc: Text, { from, to }: TextRange): Move | null {
  const [first, last] = [doc.lineAt(from), doc.lineAt(to)]
  const behind = doc.sliceString(to, last.to).trim()
  const areFields = fieldsOf(`- [ ] ${behind}`).length > 0 && !cleanTaskText(behind)
  if (!areFields || !parseTaskLine(first.text)?.description) return null
  return {
    changes: [
      { from: first.to, insert: ` ${behind}` },
      { from: to, to: last.to },
    ],
    length: 0,
  }
}

/** Puts the fields of a task behind the words that were written there. Null if they take nothing away. */
function putFieldsBehind(doc: Text, written: TextRange): Move | null {
  const line = doc.lineAt(written.from)
  const [start, to] = [written.from - line.from, Math.min(written.to, line.to) - line.from]
  const from = BEGINS_WORD.test(line.text.slice(start, to)) ? start : line.text.slice(0, start).search(LAST_WORD)
  if (from < 0 || !BEGINS_WORD.test(line.text.slice(from, to)) || !takeField(line.text, from, to)) return null
  const before = line.text.slice(0, from)
  const fieldsFrom = closingFieldsStart(before)!
  const fields = ` ${before.slice(fieldsFrom).trim()}`
  // Without words before the fields, the space behind the checkbox is already there.
  const gap = /\s$/.test(before.slice(0, fieldsFrom)) ? /^\s*/.exec(line.text.slice(from))![0].length : 0
  return {
    changes: [
      { from: line.from + fieldsFrom, to: line.from + from + gap },
      { from: line.from + to, insert: fields },
    ],
    length: fields.length,
  }
}

/** What an input method has written since the preview is held. Nothing around a word may change while it is composed. */
const composed = StateField.define<TextRange | null>({
  create: () => null,
  update(range, transaction) {
    if (!isLivePreviewHeld(transaction.state)) return null
    const { changes } = transaction
    if (range) range = { from: changes.mapPos(range.from, -1), to: changes.mapPos(range.to, 1) }
    if (!transaction.isUserEvent('input.type.compose')) return range
    changes.iterChangedRanges((_fromA, _toA, from, to) => {
      range = { from: Math.min(from, range?.from ?? from), to: Math.max(to, range?.to ?? to) }
    })
    return range
  },
})

function writtenBy(transaction: Transaction): TextRange | null {
  const { startState, changes } = transaction
  if (releasesLivePreviewHold([transaction])) return startState.field(composed)
  if (!transaction.isUserEvent('input')) return null
  if (transaction.isUserEvent('input.type.compose') && isLivePreviewHeld(startState)) return null
  const ranges: TextRange[] = []
  changes.iterChangedRanges((_fromA, _toA, from, to) => ranges.push({ from, to }))
  return ranges.length === 1 ? ranges[0]! : null
}

/**
 * The fields of a task count only at the end of its line. So words that the user writes behind them go before them: they
 * belong to the task's text.
 */
const keepFieldsLast = EditorState.transactionFilter.of((transaction) => {
  const written = writtenBy(transaction)
  if (!written) return transaction
  const { newDoc } = transaction
  const breaksLine = transaction.docChanged && written.to > newDoc.lineAt(written.from).to
  const moved = (breaksLine ? leaveFieldsAbove : putFieldsBehind)(newDoc, written)
  if (!moved) return transaction
  const { startState, changes } = transaction
  if (isInCodeBlock({ state: startState }, changes.invertedDesc.mapPos(written.from))) return transaction
  const annotations: Annotation<unknown>[] = [movedFields.of(moved.length)]
  // The history joins this with the composed word.
  if (!transaction.docChanged) annotations.push(Transaction.userEvent.of('input.type.compose'))
  return [transaction, { changes: moved.changes, annotations, sequential: true }]
})

export const wordsBehindFields: Extension = [livePreviewHold, composed, keepFieldsLast]
