import { undo } from '@codemirror/commands'
import { ChangeSet, EditorState, type ChangeSpec } from '@codemirror/state'
import { expect, test } from 'vitest'
import { followedChanges } from './followed-changes.ts'
import { undoSteps } from './undo-steps.ts'

const TASKS = '- [ ] tea\n- [ ] jam\n\nend'

interface Case {
  mine: ChangeSpec
  theirs: ChangeSpec
  /** After each undo. */
  texts: string[]
}

test.each<[string, Case]>([
  [
    'what others have written elsewhere stays',
    { mine: { from: 9, insert: ' now' }, theirs: { from: 28, insert: '!' }, texts: [`${TASKS}!`, `${TASKS}!`] },
  ],
  [
    'a tick that others have taken back is there again, and then goes',
    {
      mine: { from: 3, to: 4, insert: 'x' },
      theirs: { from: 3, to: 4, insert: ' ' },
      texts: [TASKS.replace(' ] tea', 'x] tea'), TASKS],
    },
  ],
  [
    'what others have changed beside that comes and goes with it, and the rest stays',
    {
      mine: { from: 9, insert: ' strong' },
      theirs: [
        { from: 3, to: 4, insert: 'x' },
        { from: 9, to: 16, insert: '!' },
        { from: 31, insert: '?' },
      ],
      texts: [`${TASKS.replace('tea', 'tea strong')}?`, `${TASKS}?`],
    },
  ],
  [
    'a link that got another name stays beside the words that it had replaced',
    {
      mine: { from: 6, to: 9, insert: '[[tea for two]]' },
      theirs: [
        { from: 8, to: 11, insert: 'Ceylon' },
        { from: 16, to: 19, insert: 'three' },
      ],
      texts: [TASKS.replace('tea', '[[Ceylon for three]]tea')],
    },
  ],
  [
    'a deleted word comes back only after the line that has taken its place is gone',
    {
      mine: { from: 5, to: 9 },
      theirs: { from: 0, to: 15, insert: 'rest' },
      texts: [TASKS.replace(' tea', ''), TASKS],
    },
  ],
])('when the user takes back his changes, %s', (_name, { mine, theirs, texts }) => {
  let state = EditorState.create({ doc: TASKS, extensions: undoSteps })
  state = state.update({ changes: mine }).state
  const changes = ChangeSet.of(theirs, state.doc.length)
  for (const part of followedChanges(state, changes, 'file')) state = state.update(part).state
  const seen = texts.map(() => {
    undo({ state, dispatch: (transaction) => (state = transaction.state) })
    return state.doc.toString()
  })
  expect(seen).toEqual(texts)
})
