import { undo } from '@codemirror/commands'
import { EditorState, Transaction } from '@codemirror/state'
import { expect, test } from 'vitest'
import { undoSteps } from './undo-steps.ts'

test('what is typed after a pause is undone by itself, also when a Korean syllable was still open in it', () => {
  let state = EditorState.create({ extensions: undoSteps })
  const change = (time: number, userEvent: string, from: number, to: number, insert = '') => {
    const annotations = [Transaction.time.of(time), Transaction.userEvent.of(userEvent)]
    const selection = { anchor: from + insert.length }
    state = state.update({ changes: { from, to, insert }, selection, annotations }).state
  }
  change(900, 'input.type', 0, 0, '안')
  change(1000, 'input.type.compose.start', 1, 1, 'ㄴ')
  change(1050, 'input.type.compose', 1, 2, '녕')
  // The browser ends the syllable with the next key, here a space.
  change(3000, 'input.type.compose', 1, 2)
  change(3003, 'input.type', 1, 1, '녕')
  change(3006, 'input.type', 2, 2, ' ')
  change(3050, 'input.type.compose.start', 3, 3, 'ㄴ')
  change(3100, 'input.type.compose', 3, 4, '나')
  const texts = [state.doc.toString()]
  while (undo({ state, dispatch: (transaction) => (state = transaction.state) })) texts.push(state.doc.toString())
  expect(texts).toEqual(['안녕 나', '안녕', ''])
})
