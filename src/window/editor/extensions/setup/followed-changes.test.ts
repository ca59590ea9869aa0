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

test('the text is as others have made it, whatever they have changed beside links and in the words of the user', () => {
  let seed = 7
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
  const PARTS = ['[[', ']]', 'tea', ' ', '\n', 'jam', '']
  const some = (count: number) => Array.from({ length: count }, () => PARTS[random(PARTS.length)]).join('')
  const changeOf = (length: number): ChangeSpec => {
    const from = random(length + 1)
    return { from, to: Math.min(length, from + random(4)), insert: some(random(4)) }
  }
  for (let run = 0; run < 3000; run++) {
    let state = EditorState.create({ doc: some(20), extensions: undoSteps })
    for (let count = 0; count < 2; count++) state = state.update({ changes: changeOf(state.doc.length) }).state
    const { length } = state.doc
    const changes = [1, 2, 3].reduce(
      (all) => all.compose(ChangeSet.of(changeOf(all.newLength), all.newLength)),
      ChangeSet.empty(length),
    )
    const wanted = changes.apply(state.doc).toString()
    for (const part of followedChanges(state, changes, run % 2 ? 'file' : 'typed')) state = state.update(part).state
    expect(state.doc.toString()).toBe(wanted)
  }
})
