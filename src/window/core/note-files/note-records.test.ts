import { expect, test } from 'vitest'
import { noteRecords, type NoteRecord } from './note-records.ts'

const time = new Date(5)
const record = (path: string, more: Partial<NoteRecord> = {}): NoteRecord => ({
  ...noteRecords.fromPath(path, '', time),
  ...more,
})

test('records are merged by path', () => {
  const known = [record('a', { content: 'loaded', quick_capture: true }), record('b')]
  const incoming = [record('c', { name: 'first' }), record('a', { name: 'new' }), record('c', { name: 'last' })]
  expect(noteRecords.merge(known, incoming).map(({ path, name }) => path + name)).toEqual(['aa', 'bb', 'cfirst'])
  const { content: _, ...scanned } = record('a', { name: 'new' })
  expect(noteRecords.reconcile(known, [scanned as NoteRecord, ...incoming.filter(({ path }) => path === 'c')])).toEqual(
    [{ ...known[0], name: 'new' }, known[1], incoming[2]],
  )
})

test('a change outside drops the loaded text and can take a note out of its bucket', () => {
  const known = [
    record('a', { content: 'old', lifecycle_override: 'idle', quick_capture: true }),
    record('b', { lifecycle_override: 'idle' }),
  ]
  const modified = new Date(9)
  const changed = noteRecords.applyFileChanges(known, [
    { path: 'a', modified, activate: true },
    { path: 'b', modified },
  ])
  expect(changed).toEqual([
    record('a', { modified, lifecycle_override: null, quick_capture: false }),
    record('b', { modified, lifecycle_override: 'idle' }),
  ])
})
