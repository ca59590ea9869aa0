import { expect, test } from 'vitest'
import type { TaskInfo, TaskSection } from '#core/tasks/index.ts'
import { sectionsInView } from './sections-in-view.ts'

const section = (key: string, count: number, label: string | null = key): TaskSection => ({
  key,
  label,
  items: Array.from({ length: count }, (_, index) => ({ title: `${key}${index}` }) as TaskInfo),
})
// 10 + 50, 10 + 20, 10 and folded, 10 + 30
const sections = [section('a', 5), section('b', 2), section('folded', 9), section('c', 3)]

test.each([
  [-50, 500, 0, ['a: a0 a1 a2 a3 a4', 'b: b0 b1', 'folded:', 'c: c0 c1 c2'], 0],
  [25, 45, 20, ['a1 a2 a3'], 90],
  [60, 75, 60, ['b: b0'], 60],
  [85, 105, 80, ['b1', 'folded:', 'c:'], 30],
  [900, 999, 140, [], 0],
])('between %d and %d', (from, to, before, shown, after) => {
  const view = sectionsInView(sections, ({ key }) => key === 'folded', from, to, { heading: 10, row: 10 })
  const parts = view.parts.map(({ section: { key }, items, hasHeading }) =>
    [...(hasHeading ? [`${key}:`] : []), ...items.map(({ title }) => title)].join(' '),
  )
  expect([view.before, parts, view.after]).toEqual([before, shown, after])
})
