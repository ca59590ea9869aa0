import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { buildQuickAddTaskLine, parseQuickAdd } from './parse-quick-add.ts'
import { parseTimeRange } from './parse-time-range.ts'

// A Tuesday.
beforeEach(() => void vi.useFakeTimers({ now: new Date(2025, 2, 4, 12) }))
afterEach(() => void vi.useRealTimers())

test.each([
  [
    'Call the plumber tomorrow at 3 !high #work every week',
    '- [ ] 15:00 Call the plumber #work ⏫ 🔁 every week 📅 2025-03-05',
  ],
  ['Pay rent p1 !low', '- [ ] Pay rent 🔽'],
  ['!high Ship it !URGENT now', '- [ ] Ship it now 🔺'],
  ['Review 9:30-10:15 next Tue #Plan_B #12', '- [ ] 09:30 - 10:15 Review #12 #Plan_B 📅 2025-03-11'],
  ['Water plants every 2 days next friday', '- [ ] Water plants 🔁 every 2 days 📅 2025-03-07'],
  ['today or 2025-04-01, whatever comes', '- [ ] or , whatever comes 📅 2025-04-01'],
  ['Feed the cat every day with rain water #home', '- [ ] Feed the cat with rain water #home 🔁 every day'],
  ['Swim every month on the 1st when done !low', '- [ ] Swim 🔽 🔁 every month on the 1st when done'],
  ['Run every Monday and Thursday at 7am', '- [ ] 07:00 Run 🔁 every Monday and Thursday'],
  ['Think about every', '- [ ] Think about every'],
  ['Every so often, look up', '- [ ] Every so often, look up'],
  ['Read later', '- [ ] Read'],
  ['#reading', '- [ ] #reading'],
  ['a\nb', '- [ ] a b'],
])('%j becomes a task', (typed, line) => expect(buildQuickAddTaskLine(parseQuickAdd(typed))).toBe(line))

test.each([
  ['Gym 6-7', 'Gym 6-7', null],
  ['Gym from 6 to 7', 'Gym', [18, 19]],
  ['Gym 6:00-7:00', 'Gym', [6, 7]],
  ['Lunch 12-1pm today', 'Lunch today', [12, 13]],
  ['Market 11-1pm', 'Market', [11, 13]],
  ['Call at 9', 'Call', [9]],
  ['Call at 14:30.', 'Call .', [14.5]],
  ['Room 25 at 25:00 or 8pm', 'Room 25 at 25:00 or', [20]],
  ['Buy 3 eggs', 'Buy 3 eggs', null],
])('the time in %j', (typed, text, hours) => {
  const { rest, time } = parseTimeRange(typed)
  const [start, end = null] = hours ?? []
  expect([rest.replace(/\s+/g, ' ').trim(), time]).toEqual([
    text,
    hours && { start: start! * 60, end: end === null ? null : end * 60 },
  ])
})
