import { history, undo } from '@codemirror/commands'
import { EditorState } from '@codemirror/state'
import { expect, test } from 'vitest'
import { closingFieldsStart, parseTaskLine } from '#shared/markdown/index.ts'
import { wordsBehindFields } from './words-behind-fields.ts'

/** Types letter by letter; "<" stands for Backspace. */
function type(line: string, at: number, typed: string): EditorState {
  let state = EditorState.create({ doc: line, selection: { anchor: at }, extensions: [wordsBehindFields, history()] })
  for (const letter of typed) {
    const { head } = state.selection.main
    const change =
      letter === '<'
        ? { changes: { from: head - 1, to: head }, userEvent: 'delete.backward' }
        : {
            changes: { from: head, insert: letter },
            selection: { anchor: head + letter.length },
            userEvent: 'input.type',
          }
    state = state.update(change).state
  }
  return state
}

test('a sentence stays in one piece and harms no field, wherever it is typed among them', () => {
  let seed = 1
  const pick = <Item>(items: Item[]) => items[(seed = (seed * 48_271) % 2_147_483_647) % items.length]!
  const words = 'and the van. Then we eat, on Monday for 3 weeks last day until (if at 9) #home über every'.split(' ')
  const repeats = ['🔁 every week', '🔁 every 2 months on the last', '[repeat:: every day when done]', '⏫']
  const others = ['📅 2027-02-17', '[due:: 2027-02-17]', '⛔ abc, def', '🆔 abc #home', '🏁 delete']
  for (let round = 0; round < 400; round++) {
    const fields = [pick(repeats), pick(others)]
    const line = `- [ ] buy rice ${(round % 2 ? fields : fields.reverse()).join(' ')}`
    const places = Array.from(line, (_, index) => index).concat(line.length)
    const at = pick(
      places.filter((place) => place >= closingFieldsStart(line)! && !/[\uD800-\uDBFF]$/.test(line.slice(0, place))),
    )
    const sentence = `${Array.from({ length: 6 }, () => pick(words)).join(' ')} so`
    let state = type(line, at, ` ${sentence}`)
    const after = state.doc.toString()
    expect(after, `${line} at ${at}`).toContain(sentence)
    expect(parseTaskLine(after)!.fields, after).toEqual(parseTaskLine(line)!.fields)
    undo({ state, dispatch: (transaction) => (state = transaction.state) })
    expect(state.doc.toString()).toBe(line)
  }
})

test.each([
  ['- [ ] a 🔁 every| week 📅 2027-02-17', ' 2', '- [ ] a 🔁 every 2 week 📅 2027-02-17'],
  ['- [ ] a 🔁 every |week 📅 2027-02-17', '2 ', '- [ ] a 🔁 every 2 week 📅 2027-02-17'],
  ['- [ ] a 🔁 every week| ⏫', ' on Monday and Fri', '- [ ] a 🔁 every week on Monday and Fri ⏫'],
  ['- [ ] a 🔁 every week| ⏫', '<<<<month on the 1st when done', '- [ ] a 🔁 every month on the 1st when done ⏫'],
  ['- [ ] a 🔁 every day| ⏫', ' until 10 January', '- [ ] a 🔁 every day until 10 January ⏫'],
  ['- [ ] a 📅 2027-02-17| ⏫', '<<<<<<<<<<2028-01-01 b c', '- [ ] a b c 📅 2028-01-01 ⏫'],
  ['- [ ] a ⛔ b| ⏫', ', c', '- [ ] a ⛔ b, c ⏫'],
  ['- [ ] a|', ' 🔁 every week on Monday 📅 2027-02-17 b c', '- [ ] a b c 📅 2027-02-17 🔁 every week on Monday'],
  ['- [ ] a|', ' 🔁 every week on the hill. So', '- [ ] a on the hill. So 🔁 every week'],
])('in %j, %j changes or adds a field', (before, typed, after) =>
  expect(type(before.replace('|', ''), before.indexOf('|'), typed).doc.toString()).toBe(after),
)
