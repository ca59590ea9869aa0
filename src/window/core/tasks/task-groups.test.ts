import { expect, test } from 'vitest'
import { toTaskInfos, type ActionItem } from '#shared/tasks/index.ts'
import { searchTasks, taskSections } from './task-groups.ts'

const context = {
  today: '2024-05-15',
  globalFilter: '',
  dailyNoteDate: () => null,
  noteModified: (path: string) => (path === '/v/New.md' ? Date.now() : 0),
}

function sections(
  view: Parameters<typeof taskSections>[0],
  lines: [path: string, text: string, status?: string][],
  search?: string,
) {
  const rows = lines.map(
    ([note_path, text, status = 'open'], index) =>
      ({ id: text, note_path, text, status, line_number: index }) as ActionItem,
  )
  return taskSections(view, searchTasks(toTaskInfos(rows, context), search ?? ''), context, '/v/New.md').map(
    ({ label, items }) => [label, ...items.map(({ title }) => title)],
  )
}

test('today has headings only when something is late', () => {
  expect(sections('today', [['/v/a.md', 'now 📅 2024-05-15']])).toEqual([[null, 'now']])
  expect(
    sections('today', [
      ['/v/a.md', 'now 📅 2024-05-15'],
      ['/v/a.md', 'late 📅 2024-05-14'],
      ['/v/a.md', 'slipped ⏳ 2024-05-12'],
      ['/v/a.md', 'forgotten ⏳ 2024-05-01'],
    ]),
  ).toEqual([
    ['Overdue', 'late'],
    ['From earlier', 'slipped'],
    ['Today', 'now'],
  ])
})

test('the other views', () => {
  const lines: Parameters<typeof sections>[1] = [
    ['/v/Old.md', 'dusty'],
    ['/v/New.md', 'fresh'],
    ['/v/New.md', 'over', 'done'],
    ['/v/Old.md', 'planned 📅 2024-05-16'],
  ]
  expect(sections('note', lines)).toEqual([
    [null, 'fresh'],
    ['Done', 'over'],
  ])
  expect(sections('all', [lines[0]!, lines[1]!])).toEqual([
    ['New', 'fresh'],
    ['Older notes (1)', 'dusty'],
  ])
  expect(sections('upcoming', lines)).toEqual([['Tomorrow', 'planned']])
  expect(sections('done', lines)).toEqual([[null, 'over']])
  expect(sections('all', lines, 'ｏｌｄ')).toEqual([['Old', 'dusty', 'planned']])
})
