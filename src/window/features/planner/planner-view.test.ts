import { expect, test } from 'vitest'
import type { TaskInfo } from '#core/tasks/index.ts'
import { carriedTaskLabel, formatMinutesShort, notePreviewLines, toLocalDateOrNull } from './planner-view.ts'

test('lengths as the planner shows them', () => {
  expect([45, 59.6, 90, 120].map(formatMinutesShort)).toEqual(['45m', '60m', '1.5h', '2h'])
})

test('a task that is left from another year says which', () => {
  const labelOf = (due: string) =>
    carriedTaskLabel({ overdue: true, fields: { due }, time: null } as TaskInfo, '2027-02-12', '24h')
  expect(['1999-02-09', '2027-02-01', '2027-02-09'].map(labelOf)).toEqual(['Due Feb 9, 1999', 'Due Feb 1', 'Due Tue'])
})

test('the preview of a day is what was written about it', () => {
  const text =
    '---\nmood: 4\n---\n# Day\n\n- 9.05 – 9.30 Call\n  - [[Plan]]\n- [x] 10:00-11:00 Run\n- [ ] Buy milk\nQuiet day.\n'
  expect(notePreviewLines(text)).toEqual(['- [ ] Buy milk', 'Quiet day.'])
})

test('a time of the database is in UTC', () => {
  const stored = '2025-03-05 12:30:00'
  expect(toLocalDateOrNull(stored)).toBe(toLocalDateOrNull(Date.UTC(2025, 2, 5, 12, 30)))
  expect(toLocalDateOrNull('never')).toBeNull()
})
