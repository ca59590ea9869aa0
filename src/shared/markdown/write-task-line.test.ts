import { expect, test } from 'vitest'
import { withTaskTime } from './time-range.ts'
import { normalizeNewTaskLine, rewriteTaskLine } from './write-task-line.ts'

test.each([
  ['- [ ] Buy milk 📅 2025-03-04 #errand', {}, '- [ ] Buy milk #errand 📅 2025-03-04'],
  [
    '  > 1) [/] Call #a ✅ 2025-01-02 📅 2025-01-03 ⏳ 2025-01-04 🛫 2025-01-05 ➕ 2025-01-06 🏁 delete 🔁 every week ⏫ ⛔ x, y 🆔 z ^b-1',
    { cancelled: '2025-01-07' },
    '  > 1) [/] Call #a 🆔 z ⛔ x,y ⏫ 🔁 every week 🏁 delete ➕ 2025-01-06 🛫 2025-01-05 ⏳ 2025-01-04 📅 2025-01-03 ❌ 2025-01-07 ✅ 2025-01-02 ^b-1',
  ],
  ['* [ ] Mail @task:Ab3dE5f7 !high due:2025-05-01', { description: ' Post ' }, '* [ ] Post ⏫ 📅 2025-05-01'],
  ['- [ ] a 📅 2025-01-01 ^b  ', { due: null }, '- [ ] a ^b  '],
  ['-   [ ]\ta', { due: '2025-01-01' }, '-   [ ]\ta 📅 2025-01-01'],
  ['- [ ]a', { due: '2025-01-01' }, '- [ ] a 📅 2025-01-01'],
  ['- [ ] a 🔺 📅 2025-01-01', { priority: null, due: null }, '- [ ] a'],
  ['- [ ] Say `a !high b` on [[Plan !low]] !med', {}, '- [ ] Say `a !high b` on [[Plan !low]] 🔼'],
  ['- a', {}, null],
])('%j is rewritten', (line, changes, written) => expect(rewriteTaskLine(line, changes)).toBe(written))

test.each([
  [' Pay rent 📅 2025-04-01 ', '- [ ] Pay rent 📅 2025-04-01'],
  ['-  [x]  Done', '- [ ] Done'],
  ['3. [x] Done ✅ 2025-01-02 ➕ 2025-01-01 🔼', '- [ ] Done 🔼'],
  ['- [ ] 📅 2025-04-01', null],
  ['', null],
])('%j typed as a task', (text, line) => expect(normalizeNewTaskLine(text)).toBe(line))

test('another time takes the place of the first', () => {
  const times = [null, { start: 540, end: null }, { start: 599.6, end: 1500 }].map((time) =>
    withTaskTime('9:00 - 10:30 Standup', time),
  )
  expect([...times, withTaskTime('09:00', { start: 0, end: null })]).toEqual([
    'Standup',
    '09:00 Standup',
    '10:00 - 24:00 Standup',
    '00:00',
  ])
})
