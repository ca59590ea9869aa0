import { afterEach, expect, test, vi } from 'vitest'
import type { Pages } from '../channels/index.ts'
import type { IndexDatabase } from '../database/index.ts'
import { createTaskBroadcasts } from './task-broadcasts.ts'

afterEach(() => void vi.useRealTimers())

test('windows hear of single tasks, and of thousands in one go', () => {
  vi.useFakeTimers()
  const sent: string[] = []
  const broadcast = createTaskBroadcasts(
    { getActionItemById: (id: string) => (id === 'gone' ? undefined : { id }) } as Pick<
      IndexDatabase,
      'getActionItemById'
    >,
    { broadcast: ((event: string) => void sent.push(event)) as Pages['broadcast'] },
  )
  const changes = (insertedIds: string[], orphanedIds: string[] = []) => ({ insertedIds, updatedIds: [], orphanedIds })

  broadcast('/v/a.md', changes(['1', 'gone'], ['2']))
  broadcast('/v/b.md', changes([]))
  vi.advanceTimersByTime(99)
  expect(sent).toEqual(['task-changed', 'action-items-changed', 'task-removed', 'action-items-changed'])
  vi.advanceTimersByTime(1)
  expect(sent.splice(0)).toHaveLength(5)

  const indexMany = () => {
    for (let note = 0; note < 5000; note++) broadcast(`/v/${note}.md`, changes([`${note}`]))
  }
  indexMany()
  expect(sent.splice(0).length).toBeLessThan(250)
  indexMany()
  vi.advanceTimersByTime(2000)
  indexMany()
  vi.advanceTimersByTime(4000)
  expect(sent.splice(0)).toEqual(Array(3).fill('action-items-changed'))
  broadcast('/v/a.md', changes(['1']))
  expect(sent).toContain('task-changed')
})
