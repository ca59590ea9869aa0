import { afterEach, expect, test, vi } from 'vitest'
import { WaitingNotes } from './waiting-notes.ts'

afterEach(() => void vi.useRealTimers())

test('the note that changed last comes first, once, and not while it is being written', () => {
  vi.useFakeTimers({ now: 1_000_000 })
  const waiting = new WaitingNotes()
  const add = (path: string, modified: number) => waiting.add({ path, modified })
  const takeAll = () => {
    const taken: string[] = []
    for (let note = waiting.next(); note; note = waiting.next()) {
      taken.push(note.path)
      waiting.remove(note)
    }
    return taken
  }
  for (const [path, modified] of Object.entries({ b: 2, d: 4, a: 1, c: 3, written: 999_000 })) add(path, modified)
  add('a', 5)
  add('from a clock that is ahead', 2_000_000)
  expect([waiting.size, takeAll(), waiting.size]).toEqual([6, ['from a clock that is ahead', 'a', 'd', 'c', 'b'], 1])

  vi.setSystemTime(1_003_000)
  add('written', 1_003_000)
  vi.setSystemTime(1_007_000)
  expect(takeAll()).toEqual([])
  vi.setSystemTime(1_008_000)
  expect([takeAll(), waiting.size]).toEqual([['written'], 0])
})
