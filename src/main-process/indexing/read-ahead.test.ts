import { renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { taskExclusionOf } from '#shared/markdown/index.ts'
import { getTransactionScope, type IndexDatabase, openIndexDatabase } from '../database/index.ts'
import { createNoteIndexer, type NoteIndexer } from './index-notes.ts'
import { parseNotes } from './parse-note.ts'

let note: string
let index: IndexDatabase
let indexer: NoteIndexer
let onWritten: (path: string) => void
beforeEach(() => {
  onWritten = () => {}
  const vault = tempFolder()
  note = join(vault, 'a.md')
  index = openIndexDatabase(':memory:')
  indexer = createNoteIndexer({
    index,
    getVaultPath: () => vault,
    onWritten: (path) => onWritten(path),
    onIndexed() {},
  })
  writeFileSync(note, '- [ ] early [[link]]')
  utimesSync(note, 1, 1)
  index.upsertNote({ path: note, title: 'a', created: 1, modified: 1 })
})
afterEach(() => index.getDb().close())

const stored = () => ({
  texts: index.getDb().prepare('SELECT content FROM notes_fts').pluck().all(),
  links: index.getAllBacklinks().map((link) => link.target_name),
  tasks: index.getActionItemsForNote(note).map((task) => task.clean_text),
})
const nothing = { texts: [], links: [], tasks: [] }
const late = { texts: ['- [ ] later'], links: [], tasks: ['later'] }

test.each<[string, () => void, object]>([
  ['stays', () => {}, { texts: ['- [ ] early [[link]]'], links: ['link'], tasks: ['early [[link]]'] }],
  ['is written over', () => writeFileSync(note, '- [ ] later'), late],
  [
    'is replaced by one of the same time',
    () => {
      writeFileSync(`${note}~`, '- [ ] later')
      utimesSync(`${note}~`, 1, 1)
      renameSync(`${note}~`, note)
    },
    late,
  ],
  ['is renamed', () => renameSync(note, `${note}.md`), nothing],
  [
    'is protected',
    () => {
      writeFileSync(`${note}.locked`, 'sealed')
      rmSync(note)
    },
    nothing,
  ],
])('of a note that was read ahead and %s, the index holds what is on the disk', async (_what, change, found) => {
  const exclusion = index.loadTaskExclusionSettings()
  const [parsed] = parseNotes([note], exclusion)
  change()
  await indexer.indexNotes([{ path: note, title: 'a', ahead: { note: parsed!, exclusion } }])
  expect(stored()).toEqual(found)
})

test('tasks that were read ahead by other settings are read again', async () => {
  const exclusion = taskExclusionOf({ 'tasks.globalFilter': '#task' })
  const [parsed] = parseNotes([note], exclusion)
  await indexer.indexNotes([{ path: note, title: 'a', ahead: { note: parsed!, exclusion } }])
  expect(stored().tasks).toEqual(['early [[link]]'])
})

test('a note that goes and is purged between its rows and its words leaves neither', async () => {
  const gone = join(dirname(note), 'gone.md')
  writeFileSync(gone, 'secret')
  let purging: Promise<void> | undefined
  onWritten = (path) => {
    if (path !== gone) return
    rmSync(gone)
    purging = getTransactionScope(index.getDb()).step(() => index.removeFromIndex(gone))
  }
  // Other work after the database's start may end the first transaction early.
  while (!purging) await indexer.indexNotes([note, gone].map((path) => ({ path, title: 'a' })))
  await purging
  expect(stored().texts).toEqual(['- [ ] early [[link]]'])
})
