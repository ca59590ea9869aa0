import { expect, test } from 'vitest'
import { normalizeCreatedAtInline, parseTaskMetadata } from './task-metadata.ts'

// A Friday.
const now = new Date(2024, 4, 31, 15, 30)

test.each([
  [
    'Call Bob due:monday !high #work/café',
    { cleanText: 'Call Bob', dueDate: '2024-06-03', priority: 'high', tags: ['work/café'] },
  ],
  ['Review issue #12 tomorrow p2', { cleanText: 'Review issue #12', dueDate: '2024-06-01', priority: 'medium' }],
  ['Pay next friday', { cleanText: 'Pay', dueDate: '2024-06-07' }],
  ['Water plants in 3 days', { cleanText: 'Water plants', dueDate: '2024-06-03' }],
  ['Ask due:whenever', { cleanText: 'Ask due:whenever' }],
  [
    'Move @task:Ab3dE9xZ due:2024-06-09T10:00 created:2024-05-01',
    {
      cleanText: 'Move',
      taskId: 'Ab3dE9xZ',
      dueDate: '2024-06-09T10:00',
      createdAtInline: '2024-05-01',
    },
  ],
  ['Bare @task today', { cleanText: 'Bare', dueDate: '2024-05-31' }],
])('reads %j', (text, expected) => {
  expect(parseTaskMetadata(text, now)).toEqual({
    priority: null,
    dueDate: null,
    tags: [],
    taskId: null,
    createdAtInline: null,
    completedAtInline: null,
    ...expected,
  })
})

test('inline dates become timestamps', () => {
  const written = ['2024-05-01', '2024-05-01T10:00:00+0200', '', 'soon', '2024-5-1', '2024-05-01T99:99']
  expect(written.map((value) => normalizeCreatedAtInline(value, now))).toEqual([
    new Date(2024, 4, 1, 15, 30).toISOString(),
    '2024-05-01T08:00:00.000Z',
    null,
    null,
    null,
    null,
  ])
})
