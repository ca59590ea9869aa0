import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { type IndexDatabase, openIndexDatabase } from '../database/index.ts'
import { createNoteIndexer, type NoteIndexer } from './index-notes.ts'

let vault: string
let index: IndexDatabase
let indexer: NoteIndexer
const at = (name: string) => join(vault, `${name}.md`)

beforeEach(() => {
  vault = tempFolder()
  index = openIndexDatabase(':memory:')
  indexer = createNoteIndexer({ index, getVaultPath: () => vault, onWritten() {}, onIndexed() {} })
})
afterEach(() => {
  index.getDb().close()
  vi.restoreAllMocks()
})

function write(name: string, word: string) {
  writeFileSync(at(name), `#${word} [[${word}]]\n- [ ] ${word}\n`)
  index.upsertNote({ path: at(name), title: name, created: 1, modified: 1 })
  return { path: at(name), title: name }
}

/** Indexes them as some of many. If other work waits for the database, not all are taken at once. */
async function indexMany(notes: { path: string; title: string }[]) {
  while (notes.length > 0) notes = notes.slice((await indexer.indexNotes(notes, true)).taken)
}

const rowsOf = (name: string) => [
  index.getTagsForNote(at(name)),
  index.getAllBacklinks().flatMap((row) => (row.source_path === at(name) ? [row.target_name] : [])),
  index.getActionItemsForNote(at(name)).map(({ text }) => text),
]
const allOf = (word: string) => [[word], [word], [word]]
const nothing = [[], [], []]

test('rows that wait are written for the notes that still are what they were', async () => {
  const reported = vi.fn()
  index.setPostReconcileCallback(reported)
  const names = ['stays', 'changes', 'goes', 'moves']
  await indexMany(names.map((name) => write(name, 'first')))
  expect(index.searchContent('first').length).toBe(4)
  expect([...names.map(rowsOf), reported.mock.calls.length]).toEqual([nothing, nothing, nothing, nothing, 0])

  await indexer.indexNotes([write('changes', 'second')])
  rmSync(at('goes'))
  index.deleteNote(at('goes'))
  await index.moveNotePaths(at('moves'), at('moved'))
  expect(await indexer.rowsLater.write()).toEqual([])
  expect(names.map(rowsOf)).toEqual([allOf('first'), allOf('second'), nothing, nothing])
  expect(reported).toHaveBeenCalledWith(at('stays'), expect.objectContaining({ insertedIds: [expect.any(String)] }))

  await indexMany([write('late', 'first')])
  indexer.rowsLater.forgetAll()
  expect([await indexer.rowsLater.write(), rowsOf('late')]).toEqual([[], nothing])
})

test('a note whose rows could not be written is named, so that the next start indexes it again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await indexMany([write('one', 'first'), write('other', 'second')])
  index.getDb().exec(`CREATE TRIGGER refuse BEFORE INSERT ON backlinks WHEN NEW.target_name = 'first'
    BEGIN SELECT RAISE(ABORT, 'refused'); END`)
  expect(await indexer.rowsLater.write()).toEqual([at('one')])
  expect(rowsOf('other')).toEqual(allOf('second'))
})
