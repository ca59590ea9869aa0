import {
  Annotation,
  EditorState,
  StateField,
  Transaction,
  type ChangeSpec,
  type Extension,
  type Text,
} from '@codemirror/state'
import { beginsRepeatRule, isRepeatRule } from '#core/tasks/index.ts'
import type { TextRange } from '#editor/dialect/index.ts'
import { cleanTaskText, closingFieldsStart, parseTaskLine } from '#shared/markdown/index.ts'
import { isLivePreviewHeld, livePreviewHold, releasesLivePreviewHold } from '../live-preview/index.ts'
import { isInCodeBlock } from '../setup/code-position.ts'

interface Written extends TextRange {
  /** An input method wrote last. */
  isComposed?: boolean
}

interface MovedFields {
  /** How many characters went behind the words. */
  length: number
  /** Where the words are now. */
  words: Written | null
}

/** Fields of a task were put behind the typed words. */
export const movedFields = Annotation.define<MovedFields>()

const FIELD_MARK = /[\p{Extended_Pictographic}:]/u
const WORD_STARTS = /(?<![\s,;.:!?])[\s,;.:!?]/g

function fieldsOf(line: string) {
  const task = parseTaskLine(line)
  return Object.entries({ ...task?.fields, legacyId: task?.legacyId }).filter(([, value]) => value?.length)
}

const ruleOf = (line: string) => parseTaskLine(line)?.fields.recurrence ?? ''

/** Whether the text between two places of a task's line takes a field away, or makes a rule one that repeats nothing. */
function breaksField(line: string, from: number, to: number): boolean {
  const text = line.slice(from, to)
  // More numbers in a date, its time, or the next one in a list may follow.
  if (
    /^[\s,]*$/.test(text) ||
    (/^(?:[\d-]+|T[\d:]*)$/.test(text) && /\d/.test(line.charAt(from - 1) + line.charAt(to)))
  )
    return false
  const without = line.slice(0, from) + line.slice(to)
  const names = new Set(fieldsOf(line).map(([name]) => name))
  if (fieldsOf(without).some(([name]) => !names.has(name))) return true
  if (!isRepeatRule(ruleOf(without))) return false
  const typed = line.slice(0, to)
  const rule = ruleOf(typed) || ruleOf(`${typed}]`)
  return rule !== '' && !beginsRepeatRule(rule)
}

/** If a field was written just now, too, only the words behind it move. */
function startBehindField(line: string, start: number, to: number): number | undefined {
  const first = Math.max(start, line.search(FIELD_MARK))
  const starts = [...line.slice(0, to).matchAll(WORD_STARTS)].map(({ index }) => index)
  return starts.findLast((index) => {
    if (index <= first) return false
    const before = line.slice(0, index)
    const rule = ruleOf(before)
    const isInRule = rule !== '' && before.endsWith(rule) && !isRepeatRule(rule)
    return !isInRule && breaksField(line, index, to)
  })
}

interface Move extends MovedFields {
  changes: ChangeSpec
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
    words: null,
  }
}

/** Puts the fields of a task behind the words that were written among them. Null if the words harm no field. */
function putFieldsBehind(doc: Text, written: TextRange): Move | null {
  const { from: lineStart, text: line } = doc.lineAt(written.to)
  const [start, to] = [Math.max(written.from - lineStart, 0), written.to - lineStart]
  const typed = line.slice(0, to)
  if (!parseTaskLine(line) || !FIELD_MARK.test(typed + /^\S*/.exec(line.slice(to))![0])) return null
  let from = breaksField(line, start, to) ? start : startBehindField(line, start, to)
  if (from === undefined) return null
  // A space at the end of the line belongs to the words behind it.
  if (/\s/.test(line.charAt(from - 1)) && /^(?:\s|$)/.test(line.slice(to)) && /\S/.test(line.charAt(from))) from--
  const fieldsFrom = closingFieldsStart(line.slice(0, from) + line.slice(to)) ?? from
  if (fieldsFrom >= from) return null
  const fields = line.slice(fieldsFrom, from)
  // Without words before the fields, the space behind the checkbox is already there.
  const isParted = /\s$/.test(line.slice(0, fieldsFrom))
  const words = line.slice(from, to)
  const extra = isParted ? words.length - words.trimStart().length : 0
  const gap = isParted || /^[\s,;.:!?]/.test(words) ? '' : ' '
  const insert = /^\s/.test(fields) ? fields : ` ${fields}`
  const wordsFrom = lineStart + fieldsFrom + gap.length
  return {
    changes: [
      { from: lineStart + fieldsFrom, to: lineStart + from + extra, insert: gap },
      { from: written.to, insert },
    ],
    length: insert.length,
    words: { from: wordsFrom, to: wordsFrom + words.length - extra },
  }
}

function changedRanges({ changes }: Transaction): TextRange[] {
  const ranges: TextRange[] = []
  changes.iterChangedRanges((_fromA, _toA, from, to) => ranges.push({ from, to }))
  return ranges
}

function follow(written: Written | null, transaction: Transaction): Written | null {
  const { changes, docChanged, newSelection } = transaction
  const { from, to } = newSelection.main
  if (!docChanged) return written && written.from <= from && to <= written.to ? written : null
  const kept = written && { from: changes.mapPos(written.from, 1), to: changes.mapPos(written.to, -1) }
  if (!transaction.isUserEvent('input')) return kept && kept.from < kept.to ? kept : null
  const [range, ...others] = changedRanges(transaction)
  if (!range || others.length) return null
  const isComposed = transaction.isUserEvent('input.type.compose')
  if (!kept || kept.from > range.to || kept.to < range.from) return { ...range, isComposed }
  return { from: Math.min(kept.from, range.from), to: Math.max(kept.to, range.to), isComposed }
}

/** What the user has written since the cursor came to its place: a sentence stays in one piece. */
const writtenText = StateField.define<Written | null>({
  create: () => null,
  update: (written, transaction) => transaction.annotation(movedFields)?.words ?? follow(written, transaction),
})

/**
 * The fields of a task count only at the end of its line. So words that the user writes behind or between them go before
 * them: they belong to the task's text.
 */
const keepFieldsLast = EditorState.transactionFilter.of((transaction) => {
  const { startState, changes, newDoc, docChanged } = transaction
  if (docChanged ? !transaction.isUserEvent('input') : !releasesLivePreviewHold([transaction])) return transaction
  // Nothing around a word may change while it is composed.
  if (transaction.isUserEvent('input.type.compose') && isLivePreviewHeld(startState)) return transaction
  const written = follow(startState.field(writtenText), transaction)
  if (!written || (!docChanged && !written.isComposed)) return transaction
  const [range] = changedRanges(transaction)
  const breaksLine = range && range.to > newDoc.lineAt(range.from).to
  const moved = breaksLine ? leaveFieldsAbove(newDoc, range) : putFieldsBehind(newDoc, written)
  if (!moved) return transaction
  if (isInCodeBlock({ state: startState }, changes.invertedDesc.mapPos(written.from))) return transaction
  const annotations: Annotation<unknown>[] = [movedFields.of(moved)]
  // The history joins this with the composed word.
  if (!docChanged) annotations.push(Transaction.userEvent.of('input.type.compose'))
  return [transaction, { changes: moved.changes, annotations, sequential: true }]
})

export const wordsBehindFields: Extension = [livePreviewHold, writtenText, keepFieldsLast]
