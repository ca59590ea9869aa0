import { expect, test } from 'vitest'
import { noteRecords, type NoteRecord } from '../note-files/note-records.ts'
import {
  appendNotes,
  changeBetween,
  changeNote,
  findNote,
  keepKnownFields,
  removeNotes,
  renameNotes,
} from './note-list.ts'

const time = new Date(5)
const note = (path: string, more: Partial<NoteRecord> = {}) => ({ ...noteRecords.fromPath(path, '', time), ...more })
const paths = (notes: readonly NoteRecord[]) => notes.map(({ path }) => path).join(' ')

test('each change is known to whoever follows the list, and old lists stay true', () => {
  const one = [note('/a'), note('/f', { isDirectory: true }), note('/f/x')]
  const two = appendNotes(one, [note('/b'), note('/a'), note('/b')])
  const three = changeNote(two, '/a', { content: 'words' })
  const four = renameNotes(three, [{ from: '/f', to: '/b' }])
  const five = removeNotes(four, ['/b/x', '/b'])
  expect([one, two, three, four, five].map(paths)).toEqual([
    '/a /f /f/x',
    '/a /f /f/x /b',
    '/a /f /f/x /b',
    '/a /b /b/x',
    '/a',
  ])
  expect([
    changeBetween(two, three),
    changeBetween(three, four),
    changeBetween(four, five),
    changeBetween(one, five),
  ]).toEqual([null, { renamed: [{ from: '/f', to: '/b' }] }, { removed: ['/b/x', '/b'] }, undefined])
  expect([findNote(one, '/b'), findNote(two, '/b')?.path, findNote(five, '/a')?.content]).toEqual([
    undefined,
    '/b',
    'words',
  ])
  expect(
    [appendNotes(one, [note('/a')]), removeNotes(one, ['/x']), renameNotes(one, [{ from: '/x', to: '/y' }])].every(
      (same) => same === one,
    ),
  ).toBe(true)
})

test('every note is found after any row of changes', () => {
  let notes = Array.from({ length: 1500 }, (_, at) => note(`/${at}`))
  const isLost = (record: NoteRecord) => findNote(notes, record.path) !== record
  for (let step = 0; step < 600; step++) {
    const [gone, moved, replaced] = [7, 11, 13].map((stride) => notes[(step * stride + stride) % notes.length]!.path)
    notes = removeNotes(notes, [gone!])
    notes = renameNotes(notes, [{ from: moved!, to: step % 5 ? `/moved ${step}` : replaced! }])
    if (step % 2) notes = appendNotes(notes, [note(gone!)])
    if (step % 20 === 0) expect(notes.filter(isLost)).toEqual([])
  }
})

test('many moves at once do what each of them would do alone', () => {
  const old = ['/a', '/b', '/F/b', '/G/x', '/G/y', '/c'].map((path) => note(path))
  old.push(note('/F', { isDirectory: true }), note('/G', { isDirectory: true }))
  const moves = [
    { from: '/b', to: '/F/b' },
    { from: '/a', to: '/b' },
    { from: '/G/x', to: '/c' },
    { from: '/G', to: '/F/G' },
    { from: '/F', to: '/H' },
    { from: '/missing.md', to: '/F/missing.md' },
  ]
  const renamed = renameNotes(old.slice(), moves)
  expect(paths(renamed)).toBe('/b /H/b /c /H/G/y /H /H/G')
  expect(paths(moves.reduce((notes, move) => renameNotes(notes, [move]), old.slice()))).toBe(paths(renamed))
  expect(renamed.filter((record) => findNote(renamed, record.path) !== record)).toEqual([])
})

test('a new listing in another order is no other list', () => {
  const old = [note('/a', { content: 'words', lifecycle_override: 'inbox' }), note('/b')]
  expect(keepKnownFields(old, [note('/b'), note('/a')])).toBe(old)
  const later = keepKnownFields(old, [note('/b', { modified: new Date(9) }), note('/a')])
  expect([later[0] === old[0], +later[1]!.modified, changeBetween(old, later)]).toEqual([true, 9, null])
  const locked = keepKnownFields(old, [note('/a'), note('/b', { isDirectory: true, protected: true })])
  expect([locked[1]!.protected, changeBetween(old, locked)]).toEqual([true, undefined])
})
