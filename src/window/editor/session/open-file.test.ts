import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { OpenFile } from '#core/open-files/index.ts'
import { createFakeBridge, type FakeBridge } from '#core/testing/fake-bridge.ts'
import { createFakeSessionPorts } from '#core/testing/fake-session-ports.ts'
import { ListSession } from '#core/testing/list-session.ts'
import { NoteSession } from './note-session.ts'

const path = '/v/list'
let bridge: FakeBridge
let fake: ReturnType<typeof createFakeSessionPorts>

/** An open file with a word in it, to which the user adds others. The rules are those of `OpenFile`. */
interface Words {
  file: OpenFile
  add(word: string): void
  undo(): void
  shown(): string
}

const kinds: Record<string, () => Promise<Words>> = {
  async 'a note'() {
    const ports = { ...fake.ports, saveDelay: () => 1000, onReleased: () => {} }
    const file = new NoteSession(path, (await fake.ports.read(path, ''))!, ports)
    file.viewers.add({ cursor: () => undefined, follow: () => {}, followAccess: () => {} })
    const end = () => file.text.length
    return {
      file,
      add: (word) => file.change({ from: end(), to: end(), insert: ` ${word}` }),
      undo: () => file.change({ from: file.text.lastIndexOf(' '), to: end(), insert: '' }),
      shown: () => file.text,
    }
  },
  async 'a list of words'() {
    const file = new ListSession(path, fake.ports)
    await file.loaded
    return { file, add: (word) => file.add(word), undo: () => file.undo(), shown: () => file.words.join(' ') }
  },
}

const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)
const diskFull = new Error('disk full')

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
  bridge = createFakeBridge({ vaultPath: '/v', notes: { list: 'a' } })
  fake = createFakeSessionPorts(bridge)
})
afterEach(() => void vi.useRealTimers())

interface Case {
  steps(words: Words): Promise<unknown>
  /** The files by path, or the text of the only file, `list`. */
  files: string | Record<string, string>
  told: string
  /** What the editor shows in the end, unless it is what the file holds. */
  shown?: string
}

const cases: Record<string, Case> = {
  'looking writes nothing': { steps: () => pass(20_000), files: 'a', told: '' },
  'a change waits for a pause': {
    async steps({ add }) {
      add('b')
      await pass(999)
      expect(bridge.files.get(path)).toBe('a')
      await pass(1)
    },
    files: 'a b',
    told: 'unsaved saved',
  },
  'who never pauses is saved after five seconds': {
    async steps({ add }) {
      for (let count = 0; count < 11; count++) {
        add(`${count}`)
        await pass(500)
      }
    },
    files: 'a 0 1 2 3 4 5 6 7 8 9',
    told: 'unsaved saved unsaved',
    shown: 'a 0 1 2 3 4 5 6 7 8 9 10',
  },
  'rule 1: the text of another program is kept as a copy': {
    async steps({ file, add }) {
      fake.writeForeign(path, 'theirs')
      add('b')
      await file.fileChanged()
      await file.save()
    },
    files: { [path]: 'a b', [`${path} (other)`]: 'theirs' },
    told: 'unsaved copied saved',
  },
  'rule 1: the copy is also made if the disk was full at first': {
    async steps({ file, add }) {
      fake.writeForeign(path, 'theirs')
      fake.fault = diskFull
      add('b')
      await file.save()
      fake.fault = null
      await pass(10_000)
    },
    files: { [path]: 'a b', [`${path} (other)`]: 'theirs' },
    told: 'unsaved failed copied saved',
  },
  'rule 1: the text of another program shows once the changes are undone': {
    async steps({ file, add, undo }) {
      add('b')
      fake.writeForeign(path, 'theirs')
      await file.fileChanged()
      undo()
      await pass(1000)
    },
    files: 'theirs',
    told: 'unsaved saved',
  },
  'rule 2: a change during a save stays unsaved': {
    async steps({ file, add }) {
      add('b')
      const saving = file.save()
      add('c')
      expect([await saving, bridge.files.get(path), file.unsaved]).toEqual([true, 'a b', true])
      await pass(1000)
    },
    files: 'a b c',
    told: 'unsaved saved',
  },
  'rule 3: while a file is moved, only the code that moves it has it saved': {
    async steps({ file, add }) {
      add('b')
      file.pause(true)
      expect([await file.save(), await file.save('registry')]).toEqual([false, true])
      add('c')
      // The window loses the focus.
      const saving = file.save('registry')
      await pass(5000)
      await bridge.bridge.runtimeFsRename(path, '/v/moved')
      file.follow('/v/moved')
      expect(await saving).toBe(true)
      file.pause(false)
    },
    files: { '/v/moved': 'a b c' },
    told: 'unsaved saved unsaved saved unsaved saved',
  },
  'rule 3: a file that moves during a save takes the changes along, and so does their copy': {
    async steps({ file, add }) {
      fake.fault = diskFull
      add('b')
      await file.save()
      fake.fault = null
      await bridge.bridge.runtimeFsRename(path, '/v/moved')
      const saving = file.save()
      file.follow('/v/moved')
      expect([...fake.copies.keys()]).toEqual(['/v/moved'])
      await saving
      expect(fake.copies.size).toBe(0)
    },
    files: { '/v/moved': 'a b' },
    told: 'unsaved failed saved unsaved saved',
  },
  'rule 4: what was added to a deleted file is written again': {
    async steps({ file, add }) {
      bridge.files.delete(path)
      add('b')
      await file.save()
    },
    files: 'a b',
    told: 'unsaved saved',
  },
  'rule 6: a failure is told once, and to whoever saves by hand; then it is tried again': {
    async steps({ file, add }) {
      fake.fault = diskFull
      add('b')
      await pass(12_000)
      expect(await file.save()).toBe(false)
      expect(fake.copies.size).toBe(1)
      fake.fault = null
      await pass(10_000)
      expect(fake.copies.size).toBe(0)
    },
    files: 'a b',
    told: 'unsaved failed failed saved',
  },
  'rule 6: a failure that the caller passed over is told once the next save fails': {
    async steps({ file, add }) {
      fake.fault = diskFull
      add('b')
      expect([await file.save('registry'), fake.told]).toEqual([false, ['unsaved']])
      await pass(30_000)
    },
    files: 'a',
    told: 'unsaved failed',
    shown: 'a b',
  },
}

describe.each(Object.entries(kinds))('%s', (_kind, open) => {
  test.each(Object.entries(cases))('%s', async (_name, { steps, files, told, shown }) => {
    const words = await open()
    await steps(words)
    const expected = typeof files === 'string' ? { [path]: files } : files
    expect(Object.fromEntries(bridge.files)).toEqual(expected)
    expect(fake.told.join(' ')).toBe(told)
    expect(words.shown()).toBe(shown ?? expected[words.file.path])
  })
})
