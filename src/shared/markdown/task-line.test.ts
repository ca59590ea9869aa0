import { expect, test } from 'vitest'
import { localDateKey } from '../paths/date-keys.ts'
import { cleanTaskText, extractTaskTags, hashTaskContent, parseTaskLine, toCleanText } from './task-line.ts'
import { parseTimeRangePrefix } from './time-range.ts'

/** Reads a line, and leaves out empty fields. */
function read(line: string) {
  const parsed = parseTaskLine(line)
  if (!parsed) return null
  const { fields, description, gaps: _, ...rest } = parsed
  const said = (record: object) =>
    Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null && String(value) !== ''))
  return [description, said(fields), said({ ...rest, prefix: rest.prefix })]
}

const dash = { marker: '-', symbol: ' ' }
const localDay = (instant: string) => localDateKey(new Date(instant))

test.each<[string, ReturnType<typeof read>]>([
  ['- [ ] Pay rent 📅 2024-05-01 ⏫ #home', ['Pay rent #home', { due: '2024-05-01', priority: 'high' }, dash]],
  ['- [ ] Call #work Anna 📅 2024-05-01', ['Call #work Anna', { due: '2024-05-01' }, dash]],
  [
    '1) [x] Done thing ✅ 2024-04-30 ^blk-7',
    ['Done thing', { done: '2024-04-30' }, { marker: '1)', symbol: 'x', blockLink: ' ^blk-7' }],
  ],
  ['> - [/] quoted\r', ['quoted', {}, { prefix: '> ', marker: '-', symbol: '/' }]],
  ['- [ ]', ['', {}, dash]],
  ['- [💡] idea', ['idea', {}, { marker: '-', symbol: '💡' }]],
  ['- [] none', null],
  ['- [1](https://a.example/one) Kant', null],
  ['- [xx] none', null],
  ['-\t[ ] none', null],
  [
    '- [ ] Rent 📅 2025-03-04 #café 📅 2025-04-04 #work/project ^id\r',
    ['Rent #café #work/project', { due: '2025-03-04' }, { ...dash, blockLink: ' ^id' }],
  ],
  [
    '* [ ] All 🆔 k3-x ⛔ a1, b2 🔺 🔁 every week 🏁 Delete ➕ 2025-03-01 🛫 2025-03-02 ⌛ 2025-03-03 🗓️ 2025-03-04 ❌ 2025-03-05',
    [
      'All',
      {
        id: 'k3-x',
        dependsOn: ['a1', 'b2'],
        priority: 'highest',
        recurrence: 'every week',
        onCompletion: 'delete',
        created: '2025-03-01',
        start: '2025-03-02',
        scheduled: '2025-03-03',
        due: '2025-03-04',
        cancelled: '2025-03-05',
      },
      { marker: '*', symbol: ' ' },
    ],
  ],
  ['- [ ] Date then words 📅 2025-03-04 soon', ['Date then words 📅 2025-03-04 soon', {}, dash]],
  ['- [ ] Run to the 🏁 finish', ['Run to the 🏁 finish', {}, dash]],
  ['- [ ] Renew [due:: next week]', ['Renew [due:: next week]', {}, dash]],
  ['- [ ] Renew (due:: 2024-06-01] [priority:: High]', ['Renew', { due: '2024-06-01', priority: 'high' }, dash]],
  ['- [ ] Renew [due:: 2024-13-99]', ['Renew', { due: '2024-13-99' }, dash]],
  ['- [ ] Odd [priority:: constructor]', ['Odd [priority:: constructor]', {}, dash]],
  ['- [ ] Ship p1 @task:Ab3dE9xZ', ['Ship', { priority: 'high' }, { ...dash, legacyId: 'Ab3dE9xZ' }]],
  ['- [ ] Ship p1', ['Ship p1', {}, dash]],
  ['- [ ] A !high !urgent', ['A !high', { priority: 'highest' }, dash]],
  ['- [ ] Report due:2024-06-01T23:30:00Z', ['Report', { due: localDay('2024-06-01T23:30:00Z') }, dash]],
  ['- [ ] Report due:2024-06-01T23:30:00+0930', ['Report', { due: localDay('2024-06-01T14:00:00Z') }, dash]],
  ['- [ ] Report due:2024-06-01T23:30', ['Report', { due: '2024-06-01' }, dash]],
  ['- [ ] להתקשר 📅 \u200e2024-06-01\u200f \u200e', ['להתקשר', { due: '2024-06-01' }, dash]],
  ['- [ ] Call ⏫\u200e 📅 2024-06-01\u2069', ['Call', { due: '2024-06-01', priority: 'high' }, dash]],
  ['- [ ] Call due:2024-06-01\u200e then', ['Call then', { due: '2024-06-01' }, dash]],
  ['- [ ] Call [due:: 2024-06-01\u200e]\u200e', ['Call', { due: '2024-06-01' }, dash]],
  ['- [ ] שלום C#\u200e', ['שלום C#\u200e', {}, dash]],
])('reads %j', (line, expected) => {
  expect(read(line)).toEqual(expected)
})

test('a long line of beginnings is read at once', () => {
  // If the search began again at each of these marks, it would take minutes, far longer than a test may.
  for (const piece of ['[due::', '🔁', '⛔a,', '@task:']) {
    const text = `${piece.repeat(50_000)}]`
    expect(parseTaskLine(`- [ ] ${text}`)?.description).toHaveLength(text.length)
  }
})

test('texts derived from a description', () => {
  expect(extractTaskTags('Ship #Work/Plan the #café, not a#b')).toEqual(['work/plan', 'café'])
  expect(toCleanText('Ship #work the #task build', '#task')).toBe('Ship the build')
  expect(cleanTaskText('Buy milk @task #home 📅 2024-05-01')).toBe('Buy milk')
  // This value must never change, since rows that are already stored are found by it.
  expect(hashTaskContent('  Buy   MILK ')).toBe(hashTaskContent('buy milk'))
  expect(hashTaskContent('buy milk')).toBe('933260194ce59178')
})

test.each([
  ['09:30-10:15 Standup', { time: { start: 570, end: 615 }, rest: 'Standup' }],
  [' 23:00 – 24.00', { time: { start: 1380, end: 1440 }, rest: '' }],
  ['9:05 Call', { time: { start: 545, end: null }, rest: 'Call' }],
  ['10:00-09:00 x', { time: null, rest: '10:00-09:00 x' }],
  ['9.05 Call', { time: null, rest: '9.05 Call' }],
  ['12:60 Call', { time: null, rest: '12:60 Call' }],
])('leading time of %j', (description, expected) => {
  expect(parseTimeRangePrefix(description)).toEqual(expected)
})
