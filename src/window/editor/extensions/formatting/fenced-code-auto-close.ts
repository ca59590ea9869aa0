import { StateEffect, StateField, type Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { getDocText } from '#editor/dialect/index.ts'

interface AddedFence {
  /** The start of the code block. */
  from: number
  /** The start of its closing line. */
  end: number
}

const setAddedFence = StateEffect.define<AddedFence>()

/** The end of a block that nobody typed, as long as the cursor stays in the block. */
const addedFenceField = StateField.define<AddedFence | null>({
  create: () => null,
  update(fence, { effects, changes, newDoc, newSelection }) {
    for (const effect of effects) if (effect.is(setAddedFence)) return effect.value
    if (!fence) return null
    const from = changes.mapPos(fence.from, -1)
    const end = changes.mapPos(fence.end, 1)
    const { head } = newSelection.main
    const isThere = from <= head && head < end && newDoc.lineAt(end).from === end && newDoc.lineAt(end).text === '```'
    return isThere ? { from, end } : null
  },
})

/**
 * If the user types the closing line of a block, this removes the one that was added, and the indentation that the code
 * above has caused.
 */
const closeByHand = EditorView.inputHandler.of((view, from, to, text) => {
  const { state } = view
  const fence = state.field(addedFenceField)
  const line = state.doc.lineAt(from)
  if (!fence || text !== '`' || from !== to || state.readOnly || state.selection.ranges.length > 1) return false
  if (line.from <= fence.from || from !== line.to || !/^\s*``$/.test(line.text)) return false
  view.dispatch({
    changes: [
      { from: line.from, to: line.to, insert: '```' },
      { from: fence.end - 1, to: fence.end + 3 },
    ],
    selection: { anchor: line.from + 3 },
    scrollIntoView: true,
    userEvent: 'input.type',
  })
  return true
})

/** The third backtick of a fence brings its end along, unless one is open that it may close. */
const closeByItself = EditorView.inputHandler.of((view, from, to, text) => {
  const { state } = view
  if (text !== '`' || state.readOnly || state.selection.ranges.length > 1) return false
  const line = state.doc.lineAt(from)
  if (state.sliceDoc(line.from, from) !== '``') return false
  const fences = getDocText(state.doc).match(/^[ \t]*```/gm)?.length ?? 0
  if (fences % 2) return false
  view.dispatch({
    changes: { from, to, insert: '`\n```' },
    selection: { anchor: from + 1 },
    effects: setAddedFence.of({ from: line.from, end: from + 2 }),
    scrollIntoView: true,
    userEvent: 'input.type',
  })
  return true
})

export const fencedCodeAutoClose: Extension = [addedFenceField, closeByHand, closeByItself]
