import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NoteSession } from './note-session.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A disk whose writes end when the test says so, and the log of what the session told. */
function open(text = 'old') {
  const disk = { text, broken: false, slow: [] as (() => void)[], hold: false }
  const told: string[] = []
  const session = new NoteSession('/v/a.md', text, {
    read: async () => disk.text,
    async write(path, next) {
      if (disk.hold) await new Promise<void>((done) => disk.slow.push(done))
      if (disk.broken) throw new Error('disk full')
      told.push(`write ${path} ${next}`)
      disk.text = next
    },
    onUnsaved: (path, unsaved) => told.push(`${unsaved ? 'unsaved' : 'saved'} ${path}`),
    onFailure: (_path, error) => told.push(String(error)),
    onConflict: (_path, theirs) => told.push(`theirs ${theirs}`),
  })
  return { disk, told, session }
}

test('saves once, a second after the last key', async () => {
  const { session, told } = open()
  for (const text of ['a', 'ab', 'abc']) {
    session.edited(() => text)
    await vi.advanceTimersByTimeAsync(900)
  }
  expect(told).toEqual(['unsaved /v/a.md'])
  await vi.advanceTimersByTimeAsync(100)
  expect(told).toEqual(['unsaved /v/a.md', 'write /v/a.md abc', 'saved /v/a.md'])
})

test('text typed while a save runs is written by the same flush', async () => {
  const { session, disk } = open()
  disk.hold = true
  session.edited(() => 'first')
  const first = session.flush()
  session.edited(() => 'second')
  const second = session.flush()
  disk.hold = false
  disk.slow.forEach((done) => done())
  expect(await Promise.all([first, second])).toEqual([true, true])
  expect([disk.text, session.unsaved]).toEqual(['second', false])
})

test('a failed save keeps the text and tries again', async () => {
  const { session, disk, told } = open()
  disk.broken = true
  session.edited(() => 'new')
  expect(await session.flush()).toBe(false)
  expect([session.unsaved, session.text]).toEqual([true, 'new'])
  disk.broken = false
  await vi.advanceTimersByTimeAsync(10_000)
  expect(told).toEqual(['unsaved /v/a.md', 'Error: disk full', 'write /v/a.md new', 'saved /v/a.md'])
})

test('a clean note takes changes from outside, an edited one keeps its own', async () => {
  const { session, disk, told } = open()
  disk.text = 'theirs'
  expect(await session.fileChanged()).toBe('theirs')
  session.edited(() => 'mine')
  disk.text = 'theirs again'
  expect(await session.fileChanged()).toBe(null)
  expect(told.at(-1)).toBe('theirs theirs again')
  await session.flush()
  expect([disk.text, await session.fileChanged()]).toEqual(['mine', null])
})

test('follows a rename, and writes nothing once its note is deleted', async () => {
  const { session, told } = open()
  session.hold(true)
  session.edited(() => 'new')
  await vi.advanceTimersByTimeAsync(5000)
  session.follow('/v/b.md')
  session.hold(false)
  await session.flush()
  session.edited(() => 'late')
  session.discard()
  expect(await session.flush()).toBe(true)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(told.filter((line) => line.startsWith('write'))).toEqual(['write /v/b.md new'])
})
