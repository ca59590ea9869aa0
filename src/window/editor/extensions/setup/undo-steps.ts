import { history } from '@codemirror/commands'
import type { Extension, Transaction } from '@codemirror/state'

/** In characters, about five words. */
const LONGEST_STEP = 30
// oxlint-disable-next-line regexp/no-super-linear-move -- it reads at most the letters of two steps
const LAST_WORD = /\S*\s*$/
const SENTENCE_END = /[.!?…]["'”’»)\]]*\s+$|[。！？]$/

/** Whether the typed key begins a new sentence, or a word after several others. */
function beginsStep({ startState, changes }: Transaction): boolean {
  let begins = false
  changes.iterChanges((from, to, _fromB, _toB, inserted) => {
    if (from !== to || !/^\S/.test(inserted.sliceString(0))) return
    const line = startState.doc.lineAt(from)
    const start = Math.max(line.from, from - 2 * LONGEST_STEP)
    const before = startState.sliceDoc(start, from)
    if (SENTENCE_END.test(before)) begins = true
    if (!/\s$/.test(before)) return
    const lastWord = start + LAST_WORD.exec(before.trimEnd())!.index
    const stepOf = (position: number) => Math.floor((position - line.from) / LONGEST_STEP)
    if (stepOf(lastWord) < stepOf(from)) begins = true
  })
  return begins
}

/** However quickly somebody types, undoing takes back no more than a few words. */
export const undoSteps: Extension = history({
  joinToEvent: (transaction, isAdjacent) => isAdjacent && !beginsStep(transaction),
})
