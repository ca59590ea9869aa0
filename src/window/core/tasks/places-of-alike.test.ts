import { expect, test, vi } from 'vitest'
import type { ActionItem } from '#shared/tasks/index.ts'
import { placesOfAlike } from './places-of-alike.ts'
import { tasksStore } from './tasks-store.ts'

const task = (id: string, line_number: number, clean_text = id, note_path = '/v/a.md') =>
  ({ id, line_number, clean_text, note_path }) as ActionItem

test('twins of a task are found, and later changes are followed without going through all tasks', () => {
  const all = new Map(Array.from({ length: 20_000 }, (_, at) => [`${at}`, task(`${at}`, at)]))
  const { setTasks, changeTasks } = tasksStore.getState()
  const call = task('call', 9, 'Call')
  setTasks(
    all
      .set('call', call)
      .set('twin', task('twin', 4, 'Call'))
      .set('far', task('far', 5, 'Call', '/v/b.md')),
  )
  expect(placesOfAlike(call)).toBe('4,9')

  const walks = (['keys', 'values', 'entries', 'forEach'] as const).map((way) => vi.spyOn(all, way))
  const steps: [changed: ActionItem | [string, null], places: string][] = [
    [task('7', 30), '4,9'],
    [task('new', 12, 'Call'), '4,9,12'],
    [task('twin', 3, 'Call'), '3,9,12'],
    [task('new', 12, 'Call Ann'), '3,9'],
    [['twin', null], ''],
  ]
  for (const [changed, places] of steps) {
    changeTasks([Array.isArray(changed) ? changed : [changed.id, changed]])
    expect(placesOfAlike(call)).toBe(places)
  }
  expect(walks.flatMap(({ mock }) => mock.calls)).toEqual([])

  expect(placesOfAlike(task('7', 30))).toBe('')
  setTasks(new Map([call, task('twin', 1, 'Call')].map((one) => [one.id, one])))
  expect(placesOfAlike(call)).toBe('1,9')
})
