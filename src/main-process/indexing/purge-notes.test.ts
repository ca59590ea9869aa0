import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { openIndexDatabase } from '../database/index.ts'
import { chunkNote } from './embeddings/chunk-note.ts'
import { openVectorStore } from './embeddings/vector-store.ts'
import { createPurges } from './purge-notes.ts'

test.each(['before', 'after'])(
  'the words of a note that another device has protected go, its sealed file having come %s',
  async (order) => {
    const folder = tempFolder()
    const index = openIndexDatabase(join(folder, 'yorv.db'))
    const { removeEmbeddings, storeNoteEmbeddings } = openVectorStore(index.getDb())
    const { purgeNotes, sealedFileAdded } = createPurges({ index, getVaultPath: () => null, removeEmbeddings })
    const [note, deleted] = [join(folder, 'a.md'), join(folder, 'b.md')]
    const sealed = `${note}.yorv-lock`
    try {
      const insert = index.getDb().prepare('INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)')
      for (const [path, text, chunk] of [
        [note, 'xylophone', 'quagmire'],
        [deleted, 'voyage', 'jukebox'],
      ] as const) {
        index.upsertNote({ path, title: 'x', created: 1, modified: 1 })
        insert.run(path, 'x', text)
        storeNoteEmbeddings(path, chunkNote(chunk), [new Float32Array(384).fill(1)])
      }
      if (order === 'before') writeFileSync(sealed, '')
      await purgeNotes([note])
      if (order === 'after') {
        writeFileSync(sealed, '')
        await sealedFileAdded(sealed)
      }
      await vi.waitFor(() => expect(index.getPreference('eraseDeletedWords')).toBeNull())
      const bytes = ['yorv.db', 'yorv.db-wal'].map((name) => readFileSync(join(folder, name), 'latin1')).join('')
      const found = ['ylophon', 'uagmir', 'oyag', 'ukebo'].filter((word) => bytes.includes(word))
      expect(found).toEqual(['oyag', 'ukebo'])
    } finally {
      index.getDb().close()
      rmSync(folder, { recursive: true })
    }
  },
)

test.each(['before', 'after'])(
  'a note protected elsewhere keeps its own files, its sealed one having come %s',
  async (order) => {
    const folder = tempFolder()
    const index = openIndexDatabase(':memory:')
    const { purgeNotes, sealedFileAdded } = createPurges({ index, getVaultPath: () => null, removeEmbeddings() {} })
    const note = join(folder, 'a.md')
    const sealed = `${note}.yorv-lock`
    const insert = index.getDb().prepare('INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)')
    try {
      for (const text of ['earlier', 'later']) {
        index.upsertNote({ path: note, title: 'a', created: 1, modified: 1 })
        insert.run(note, 'a', text)
        index.addAttachment(note, text, join(folder, text), 'file', 1)
        if (text === 'later' && order === 'before') writeFileSync(sealed, '')
        await purgeNotes([note])
      }
      await sealedFileAdded(sealed)
      expect(index.getAttachmentsForNote(sealed).map(({ file_name }) => file_name)).toEqual(['later'])
    } finally {
      index.getDb().close()
      rmSync(folder, { recursive: true })
    }
  },
)
