import { expect, test } from 'vitest'
import { noteRecords, type NoteRecord } from '#core/note-files/index.ts'
import { appendNotes, changeNote, removeNotes } from '#core/workspace/note-list.ts'
import { findBoardMaterial } from './board-material.ts'

const note = (path: string, age: number): NoteRecord => noteRecords.fromPath(`/v/${path}`, '', new Date(1e12 - age))

test('the lists follow every change of the vault', async () => {
  const names = async () =>
    Object.values(await findBoardMaterial(notes)).map((list: readonly NoteRecord[]) =>
      list.map(({ name }) => name).join(' '),
    )
  let notes = [
    ...Array.from({ length: 10 }, (_, age) => note(`${age}.md`, age)),
    note('a.png', 5),
    note('b.brain', 3),
    { ...note('c.md', 90), quick_capture: true },
  ]
  expect(await names()).toEqual(['b.brain', 'c.md', '0.md 1.md 2.md 3.md 4.md 5.md 6.md 7.md', 'a.png'])

  notes = changeNote(notes, '/v/9.md', { modified: new Date(1e12 + 1) })
  notes = appendNotes(notes, [note('d.brain', 0), note('e.excalidraw', 9)])
  expect(await names()).toEqual([
    'b.brain d.brain',
    'c.md',
    '9.md 0.md 1.md 2.md 3.md 4.md 5.md 6.md',
    'a.png e.excalidraw',
  ])

  notes = changeNote(notes, '/v/c.md', { quick_capture: false })
  expect((await names())[1]).toBe('')
  notes = removeNotes(notes, ['/v/9.md'])
  expect((await names())[2]).toBe('0.md 1.md 2.md 3.md 4.md 5.md 6.md 7.md')
})
