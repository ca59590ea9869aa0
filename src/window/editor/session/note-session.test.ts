import { ChangeSet, Text } from '@codemirror/state'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NoteSession, type NoteViewer } from './note-session.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** A disk whose writes end when the test says so, and the log of what the session told. */
function open(text = 'old', saveDelay = 1000) {
  const disk = { text, broken: false, slow: [] as (() => void)[], hold: false }
  const told: string[] = []
  const copies = new Map<string, string>()
  const wait = async () => {
    if (disk.hold) await new Promise<void>((done) => disk.slow.push(done))
  }
  const session = new NoteSession('/v/a.md', text, {
    async read() {
      const { text } = disk
      await wait()
      return text
    },
    async write(path, next) {
      await wait()
      if (disk.broken) throw new Error('disk full')
      told.push(`write ${path} ${next}`)
      disk.text = next
      return true
    },
    saveDelay: () => saveDelay,
    keep: async (path, typedOn, { from, to, insert }) =>
      void copies.set(path, typedOn.slice(0, from) + insert + typedOn.slice(to)),
    forget: (path) => void copies.delete(path),
    onUnsaved: (path, unsaved) => told.push(`${unsaved ? 'unsaved' : 'saved'} ${path}`),
    onSaving: () => {},
    onFailure: (_path, trigger) => told.push(`failed ${trigger}`),
    onResult: () => {},
  })
  /** The user replaces the whole text. */
  const write = (text: string) => {
    const changes = ChangeSet.of({ from: 0, to: session.text.length, insert: text }, session.text.length)
    session.edited(Text.of(text.split('\n')), changes)
  }
  const release = () => {
    disk.hold = false
    disk.slow.splice(0).forEach((done) => done())
  }
  const viewer = {
    shown: [] as string[],
    follow: () => {},
    replace: (text: string) => viewer.shown.push(text),
    lock: () => {},
  }
  session.viewers.add(viewer satisfies NoteViewer)
  return { disk, told, session, write, release, viewer, copies }
}

test('saves once, after the last key, and only when asked with a delay of 0', async () => {
  const { write, told } = open()
  for (const text of ['a', 'ab', 'abc']) {
    write(text)
    await vi.advanceTimersByTimeAsync(900)
  }
  expect(told).toEqual(['unsaved /v/a.md'])
  await vi.advanceTimersByTimeAsync(100)
  expect(told).toEqual(['unsaved /v/a.md', 'write /v/a.md abc', 'saved /v/a.md'])

  const byHand = open('old', 0)
  byHand.write('new')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(byHand.disk.text).toBe('old')
  expect([await byHand.session.save('manual'), byHand.disk.text]).toEqual([true, 'new'])
})

test('text typed while a save runs stays unsaved until it is written, too', async () => {
  const { session, write, disk, told, release } = open()
  disk.hold = true
  write('first')
  const first = session.save('manual')
  write('second')
  const second = session.save('leave')
  expect(session.text).toBe('second')
  release()
  expect(await Promise.all([first, second])).toEqual([true, true])
  expect(told).toEqual(['unsaved /v/a.md', 'write /v/a.md first', 'write /v/a.md second', 'saved /v/a.md'])
})

test('a failed save keeps the text, says so once and tries again', async () => {
  const { session, write, disk, told } = open()
  disk.broken = true
  write('new')
  await vi.advanceTimersByTimeAsync(11_000)
  expect([session.unsaved, session.text]).toEqual([true, 'new'])
  expect(told.filter((line) => line.startsWith('failed'))).toEqual(['failed auto'])
  disk.broken = false
  await vi.advanceTimersByTimeAsync(10_000)
  expect([session.unsaved, disk.text, told.at(-1)]).toEqual([false, 'new', 'saved /v/a.md'])
})

test('a clean note takes changes from outside, an edited one keeps its own', async () => {
  const { session, write, disk, viewer, release } = open()
  disk.text = 'theirs'
  await session.fileChanged()
  expect([viewer.shown, session.text]).toEqual([['theirs'], 'theirs'])

  disk.hold = true
  const late = session.fileChanged()
  write('mine')
  const saved = session.save('manual')
  release()
  await Promise.all([late, saved])
  await session.fileChanged()
  expect([viewer.shown, session.text, disk.text]).toEqual([['theirs'], 'mine', 'mine'])
})

test('nothing is written to the old place of a note that moves', async () => {
  const { session, write, disk, told, release } = open()
  write('new')
  session.lock(true)
  await vi.advanceTimersByTimeAsync(5000)
  expect([disk.text, await session.save('manual')]).toEqual(['old', false])
  disk.hold = true
  const saved = session.save('registry')
  session.follow('/v/b.md')
  release()
  expect([await saved, session.unsaved]).toEqual([true, false])
  expect(told.slice(-2)).toEqual(['write /v/b.md new', 'saved /v/b.md'])
})

test('text that waits long is kept as a copy until it is saved', async () => {
  const { session, write, copies } = open('old', 0)
  write('one')
  await vi.advanceTimersByTimeAsync(1000)
  write('two')
  expect(copies.size).toBe(0)
  await vi.advanceTimersByTimeAsync(500)
  expect([...copies]).toEqual([['/v/a.md', 'two']])
  session.follow('/v/b.md')
  await vi.advanceTimersByTimeAsync(1500)
  expect([...copies]).toEqual([['/v/b.md', 'two']])
  await session.save('manual')
  await vi.advanceTimersByTimeAsync(5000)
  expect(copies.size).toBe(0)
})

test('a copy holds only what was touched, also behind a save', async () => {
  const { session, disk, copies, release } = open('one two three', 0)
  const type = (from: number, to: number, insert: string) => {
    const changes = ChangeSet.of({ from, to, insert }, session.text.length)
    session.edited(changes.apply(Text.of([session.text])), changes)
  }
  type(4, 7, '2')
  disk.hold = true
  const saved = session.save('manual')
  type(6, 6, 'x')
  type(0, 1, 'O')
  release()
  await saved
  await vi.advanceTimersByTimeAsync(1500)
  expect([disk.text, session.text, [...copies.values()]]).toEqual(['one 2 three', 'One 2 xthree', ['One 2 xthree']])
})
