import { expect, test } from 'vitest'
import type { FileInfo } from '#shared/channels'
import { readNoteForIndexing } from './read-note.ts'

const entry = (change: Partial<FileInfo> = {}) =>
  ({ isDirectory: false, isSymbolicLink: false, size: 4, modified: new Date(1000), ...change }) as FileInfo

async function read(...statuses: FileInfo[]) {
  const taken: unknown[] = []
  const files = {
    exists: async () => statuses.length > 0,
    stat: async () => statuses.shift()!,
    readFile: async () => 'text',
  }
  const failure = await readNoteForIndexing(files, '/v/a.md', (...note) => void taken.push(note)).catch(
    (error: Error) => error.message,
  )
  return failure ?? taken
}

test('only a note at rest is indexed', async () => {
  expect(await read(entry(), entry())).toEqual([['text', 1000]])
  expect(await read()).toEqual([])
  expect(await read(entry({ isSymbolicLink: true }))).toEqual([])
  expect(await read(entry(), entry({ size: 5 }))).toBe('note-changed-during-index-read')
  expect(await read(entry(), entry({ modified: new Date(1001) }))).toBe('note-changed-during-index-read')
  expect(await read(entry(), entry({ isSymbolicLink: true }))).toBe('note-changed-during-index-read')
})
