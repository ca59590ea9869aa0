import type { ChangeDesc } from '@codemirror/state'
import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view'
import { getCM, Vim } from '@replit/codemirror-vim'
import { movedFields } from '../extensions/tasks/words-behind-fields.ts'

/** The text written since insert mode began or the cursor was moved. */
interface Written {
  from: number
  to: number
  /** The keys that have deleted text before or after it. */
  deletions: ('Backspace' | 'Delete')[]
}

interface MacroState {
  isPlaying: boolean
  lastInsertModeChanges: { changes: (string | { keyName?: string })[]; maybeReset?: boolean }
}

const macroState = () => Vim.getVimGlobalState_().macroModeState as unknown as MacroState

const follow = ({ from, to, deletions }: Written, changes: ChangeDesc): Written => ({
  from: changes.mapPos(from, -1),
  to: changes.mapPos(to, 1),
  deletions,
})

/** Adds what the user has written to the text from before. */
function add(written: Written | null, { startState, state, changes, transactions }: ViewUpdate): Written {
  const { from, to } = startState.selection.main
  const before = written && written.from <= from && to <= written.to ? written : { from, to, deletions: [] }
  const after = { ...follow(before, changes), deletions: [...before.deletions] }
  const moved = transactions.flatMap((one) => one.annotation(movedFields) ?? [])
  for (const { length } of moved) after.to -= length
  if (moved.length) return after
  changes.iterChanges((fromA, toA, _fromB, _toB, text) => {
    if (text.length) return
    if (fromA < before.from && toA >= before.from) after.deletions.push('Backspace')
    else if (toA > before.to && fromA <= before.to) after.deletions.push('Delete')
  })
  // A typed closing sign only moves the cursor if the sign is already there.
  if (transactions.some((one) => one.isUserEvent('input.type')))
    after.to = Math.max(after.to, state.selection.main.head)
  return after
}

/**
 * "." and macros repeat the text that insert mode has left, as the user sees it. The vim layer itself notes each change,
 * so it knows nothing of signs that the editor closes, lists that it continues, and words that it completes or corrects.
 */
class TypedText {
  #written: Written | null = null
  readonly #view: EditorView

  constructor(view: EditorView) {
    this.#view = view
    getCM(view)?.on('inputEvent', this.#beforeKey)
  }

  update(update: ViewUpdate) {
    const { view, state, startState, changes, docChanged, selectionSet, transactions } = update
    const cm = getCM(view)
    const isOfCommand =
      macroState().isPlaying ||
      (cm?.curOp?.isVimOp && transactions.some((one) => one.isUserEvent('input.type.compose')))
    const isInserting = cm?.state.vim?.insertMode && !cm.state.overwrite && !isOfCommand
    if (!isInserting || state.selection.ranges.length > 1) this.#written = null
    // Cells of tables and other devices write, too.
    else if (view.hasFocus && transactions.some((one) => one.isUserEvent('input') || one.isUserEvent('delete')))
      this.#written = add(this.#written, update)
    else if (docChanged)
      this.#written = follow(this.#written ?? { ...startState.selection.main, deletions: [] }, changes)
    else if (selectionSet) {
      this.note()
      this.#written = null
    }
  }

  /** Where the text begins that was written since insert mode began. */
  get start(): number | undefined {
    return this.#written?.from
  }

  destroy() {
    getCM(this.#view)?.off('inputEvent', this.#beforeKey)
  }

  /** Tells the vim layer. It uses its notes when a key ends insert mode. */
  note() {
    if (!this.#written) return
    const { from, to, deletions } = this.#written
    const last = macroState().lastInsertModeChanges
    const keys = deletions.map((name) => last.changes.find((one) => typeof one === 'object' && one.keyName === name))
    const text = this.#view.state.sliceDoc(from, to)
    // A mapping such as "jj" for Escape takes the last letter back.
    last.changes = [...keys.filter((key) => key !== undefined), text.slice(0, -1), text.slice(-1)]
    last.maybeReset = false
  }

  readonly #beforeKey = ({ type }: { type: string }) => {
    if (type === 'handleKey') this.note()
  }
}

export const typedText = ViewPlugin.fromClass(TypedText)
