import { createHash } from 'node:crypto'
import { within } from '../path-ranges.ts'
import type { Connection } from '../types.ts'
import type { AttachmentsRepository } from './attachments.ts'
import { prepareOnFirstUse } from './prepared.ts'

const COLUMNS = 'file_name, file_path, file_type, file_size, created_at'

const hashOf = (text: string) => createHash('sha256').update(text).digest('hex')

/**
 * The attachments of deleted notes. Only the index knows to which note a file is attached, and a deleted note may come
 * back: from the trash, or when the user switches branches.
 */
export function createLostAttachmentsRepository(
  connection: Connection,
  attachments: Pick<AttachmentsRepository, 'deleteAttachmentsForNote'>,
) {
  const sql = prepareOnFirstUse(connection)

  return {
    /** Takes the path of a note, or of a folder with notes. Call this while the index still has their texts. */
    putAttachmentsAside(path: string): void {
      const notes = sql(`SELECT DISTINCT note_path FROM note_attachments WHERE ${within('note_path')}`).pluck()
      for (const note of notes.all({ old: path }) as string[]) {
        const text = sql('SELECT c2 FROM notes_fts_content WHERE c0 = ?').pluck().get(note) as string | undefined
        // Every new note could be an empty one that has come back.
        if (text?.trim()) {
          sql(`INSERT INTO lost_attachments (note_path, text_hash, ${COLUMNS})
            SELECT note_path, ?, ${COLUMNS} FROM note_attachments WHERE note_path = ?`).run(hashOf(text), note)
        }
        attachments.deleteAttachmentsForNote(note)
      }
    },

    /**
     * With another text, the note is a new one of the same name, and gets nothing. Leave the text out if it can't be
     * read any more.
     */
    bringAttachmentsBack(notePath: string, text?: string): void {
      const known = sql('SELECT text_hash FROM lost_attachments WHERE note_path = ?').pluck().all(notePath)
      if (known.length === 0) return
      const hash = text === undefined ? null : hashOf(text)
      const which = 'note_path = @notePath AND text_hash = coalesce(@hash, text_hash)'
      sql(`INSERT INTO note_attachments (note_path, ${COLUMNS})
        SELECT DISTINCT note_path, ${COLUMNS} FROM lost_attachments
        WHERE ${which} AND file_path NOT IN (SELECT file_path FROM note_attachments WHERE note_path = @notePath)
        ORDER BY created_at`).run({ notePath, hash })
      sql(`DELETE FROM lost_attachments WHERE ${which}`).run({ notePath, hash })
    },
  }
}
