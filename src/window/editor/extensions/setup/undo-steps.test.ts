import { EditorState, Transaction } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { expect, test } from 'vitest'
import { undoSteps, undoVisibly } from './undo-steps.ts'

test('what is typed after a pause is undone by itself, also when a Korean syllable was still open in it', () => {
  let state = EditorState.create({ extensions: undoSteps })
  const change = (time: number, userEvent: string, from: number, to: number, insert = '') => {
    const annotations = [Transaction.time.of(time), Transaction.userEvent.of(userEvent)]
    const selection = { anchor: from + insert.length }
    state = state.update({ changes: { from, to, insert }, selection, annotations }).state
  }
  change(900, 'input.type.compose.start', 0, 0, 'ㄱ')
  change(950, 'input.type.compose', 0, 1, '가')
  // The browser ends the syllable with the next key, here a space.
  change(3000, 'input.type.compose', 0, 1)
  change(3003, 'input.type', 0, 0, '가')
  change(3006, 'input.type', 1, 1, ' ')
  change(3050, 'input.type.compose.start', 2, 2, 'ㄴ')
  change(3100, 'input.type.compose', 2, 3, '나')
  // A word that is given up leaves nothing to undo.
  change(9000, 'input.type.compose.start', 3, 3, 'ㄷ')
  change(9050, 'input.type.compose', 3, 4)
  const texts = [state.doc.toString()]
  const view = {
    get state() {
      return state
    },
    dispatch: (transaction: Transaction) => void (state = transaction.state),
  } as EditorView
  while (state.doc.length) {
    undoVisibly(view)
    texts.push(state.doc.toString())
  }
  expect(texts).toEqual(['가 나', '가', ''])
})
