import { expect, test } from 'vitest'
import { noteRecords, type NoteRecord } from './note-records.ts'

const time = new Date(5)
const record = (path: string, more: Partial<NoteRecord> = {}): NoteRecord => ({ ...noteRecords.fromPath(path, '', time), ...more })
const tab = (id: string, path: string | null) => ({ id, path })

test('records are merged by path', () => {
  const known = [record('a', { content: 'loaded', quick_capture: true }), record('b')]
  const incoming = [record('c', { name: 'first' }), record('a', { name: 'new' }), record('c', { name: 'last' })]
  expect(noteRecords.merge(known, incoming).map(({ path, name }) => path + name)).toEqual(['aa', 'bb', 'cfirst'])
  const { content: _, ...scanned } = record('a', { name: 'new' })
  expect(noteRecords.reconcile(known, [scanned as NoteRecord, ...incoming.filter(({ path }) => path === 'c')])).toEqual([
    { ...known[0], name: 'new' },
    known[1],
    incoming[2],
  ])
})

test('a change outside drops the loaded text and can take a note out of its bucket', () => {
  const known = [record('a', { content: 'old', lifecycle_override: 'idle', quick_capture: true }), record('b', { lifecycle_override: 'idle' })]
  const modified = new Date(9)
  const changed = noteRecords.applyFileChanges(known, [{ path: 'a', modified, activate: true }, { path: 'b', modified }])
  expect(changed).toEqual([
    record('a', { modified, lifecycle_override: null, quick_capture: false }),
    record('b', { modified, lifecycle_override: 'idle' }),
  ])
})

test('a folder goes with all in it, and its namesakes stay', () => {
  const notes = ['/v/A', '/v/A/x.md', '/v/A B/y.md'].map((path) => record(path))
  const tabs = [tab('1', '/v/A/x.md'), tab('2', '/v/A B/y.md'), tab('3', null), tab('4', '/v/gone.md')]
  expect(noteRecords.removePath(notes, tabs, '/v/A')).toEqual({ notes: [notes[2]], tabIdsToClose: ['1'] })
  expect([noteRecords.staleTabCandidates(notes, tabs), noteRecords.staleTabCandidates([], tabs)]).toEqual([[tabs[3]], []])
})
