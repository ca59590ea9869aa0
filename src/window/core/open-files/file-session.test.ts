import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFakeBridge, type FakeBridge } from '../testing/fake-bridge.ts'
import { createFakeSessionPorts } from '../testing/fake-session-ports.ts'
import { ListSession } from '../testing/list-session.ts'

const path = '/v/list'
let bridge: FakeBridge
let fake: ReturnType<typeof createFakeSessionPorts>
const open = async () => {
  const session = new ListSession(path, fake.ports)
  await session.loaded
  return session
}
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
  bridge = createFakeBridge({ vaultPath: '/v', notes: { list: 'a' } })
  fake = createFakeSessionPorts(bridge)
})
afterEach(() => void vi.useRealTimers())

interface Case {
  steps(session: ListSession): Promise<unknown>
  /** The files by path, or the text of the only file, `list`. */
  files: string | Record<string, string>
  told: string
  /** What the editor shows in the end, unless it is what the file holds. */
  shown?: string
}

// What all open files have in common is tested together with the notes.
const cases: Record<string, Case> = {
  'what another window has written is merged': {
    async steps(session) {
      const other = await open()
      session.add('mine')
      other.add('theirs')
      await other.save()
      await session.save()
    },
    files: 'a theirs mine',
    told: 'unsaved unsaved saved saved',
  },
  'what another program has written is merged where that can be': {
    async steps(session) {
      fake.writeForeign(path, 'a mergeable')
      session.add('b')
      await session.save()
    },
    files: 'a mergeable b',
    told: 'unsaved saved',
  },
  'a damaged file is kept as a copy': {
    async steps(session) {
      fake.writeForeign(path, '?')
      await session.fileChanged()
      session.add('b')
      await pass(1000)
    },
    files: { [path]: 'a b', [`${path} (other)`]: '?' },
    told: 'unsaved copied saved',
  },
  'a deleted file stays deleted if only the view was moved': {
    async steps(session) {
      bridge.files.delete(path)
      session.add('(view)')
      expect(await session.save()).toBe(true)
    },
    files: {},
    told: 'unsaved saved',
    shown: 'a (view)',
  },
  'what could not be saved is there at the next start': {
    async steps(session) {
      fake.fault = new Error('disk full')
      session.add('b')
      await session.save()
      // The program ends.
      vi.clearAllTimers()
      fake.fault = null
      bridge.files.set(path, 'a c')
      const next = await open()
      expect(next.words).toEqual(['a', 'c', 'b'])
      await pass(1000)
      expect(fake.copies.size).toBe(0)
    },
    files: 'a c b',
    told: 'unsaved failed unsaved saved',
    shown: 'a b',
  },
}

test.each(Object.entries(cases))('%s', async (_name, { steps, files, told, shown }) => {
  const session = await open()
  await steps(session)
  const expected = typeof files === 'string' ? { [path]: files } : files
  expect(Object.fromEntries(bridge.files)).toEqual(expected)
  expect(fake.told.join(' ')).toBe(told)
  expect(session.words.join(' ')).toBe(shown ?? expected[session.path])
})

test('what is changed while the disk does not answer is there after a crash', async () => {
  const session = await open()
  const write = vi.spyOn(fake.ports, 'write').mockReturnValue(new Promise(() => {}))
  session.add('b')
  await pass(5000)
  session.add('c')
  await pass(5000)
  // The program ends.
  vi.clearAllTimers()
  write.mockRestore()
  expect((await open()).words).toEqual(['a', 'b', 'c'])
})

test('a file that can not be read is never written, until it is repaired', async () => {
  bridge.files.set(path, '?')
  const session = await open()
  expect(await session.loaded).toBe(false)
  session.add('b')
  await pass(20_000)
  expect([await session.save('registry'), bridge.files.get(path), fake.told]).toEqual([true, '?', []])
  bridge.files.set(path, 'a')
  await session.fileChanged()
  await pass(1000)
  expect([bridge.files.get(path), fake.told]).toEqual(['a b', ['unsaved', 'saved']])
})
