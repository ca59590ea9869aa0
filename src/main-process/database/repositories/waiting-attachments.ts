import { createHash } from 'node:crypto'
import { within } from '../path-ranges.ts'
import type { Connection } from '../types.ts'
import type { AttachmentsRepository } from './attachments.ts'
import { prepareOnFirstUse } from './prepared.ts'

const COLUMNS = 'file_name, file_path, file_type, file_size, created_at'

const hashOf = (text: string) => createHash('sha256').update(text).digest('hex')

/**
 * The attachments of notes whose files are gone. Only the index knows to which note a file is attached, and the note may
 * come back: from the trash, with a git branch, or under the name that another program has given it.
 */
export function createWaitingAttachmentsRepository(
  connection: Connection,
  attachments: Pick<AttachmentsRepository, 'deleteAttachmentsForNote'>,
) {
  const sql = prepareOnFirstUse(connection)
  const modifiedOf = (path: string) => sql('SELECT modified FROM notes WHERE path = ?').pluck().get(path) ?? null

  const textOf = (path: string) =>
    sql('SELECT c2 FROM notes_fts_content WHERE c0 = ?').pluck().get(path) as string | undefined

  function putAside(note: string): void {
    const text = textOf(note)
    const modified = modifiedOf(note)
    // Every new note could be an empty one that has come back.
    if (text?.trim()) {
      sql(`INSERT INTO waiting_attachments (note_path, note_modified, text_hash, ${COLUMNS})
        SELECT note_path, ?, ?, ${COLUMNS} FROM note_attachments WHERE note_path = ?`).run(modified, hashOf(text), note)
    }
    attachments.deleteAttachmentsForNote(note)
    // At the start of the program, the index knows the new name before the old one goes.
    const others = sql('SELECT path FROM notes WHERE modified = ? AND path <> ?')
      .pluck()
      .all(modified, note) as string[]
    const renamed = text?.trim() && others.find((path) => textOf(path) === text)
    if (renamed) bringAttachmentsBack(renamed, text)
  }

  function bringAttachmentsBack(notePath: string, text?: string): void {
    // A renamed file keeps its time of change.
    const note = { notePath, modified: text === undefined ? null : modifiedOf(notePath) }
    const isNote = '(note_path = @notePath OR note_modified = @modified)'
    const last = sql(`SELECT text_hash FROM waiting_attachments WHERE ${isNote} ORDER BY rowid DESC LIMIT 1`)
      .pluck()
      .get(note)
    if (!last) return
    const which = `${isNote} AND text_hash = @hash`
    const found = { ...note, hash: text === undefined ? last : hashOf(text) }
    sql(`INSERT INTO note_attachments (note_path, ${COLUMNS})
      SELECT DISTINCT @notePath, ${COLUMNS} FROM waiting_attachments
      WHERE ${which} AND file_path NOT IN (SELECT file_path FROM note_attachments WHERE note_path = @notePath)
      ORDER BY created_at`).run(found)
    sql(`DELETE FROM waiting_attachments WHERE ${which}`).run(found)
  }

  return {
    /** Takes the path of a note, or of a folder with notes. Call this while the index still has their texts. */
    putAttachmentsAside(path: string): void {
      const notes = sql(`SELECT DISTINCT note_path FROM note_attachments WHERE ${within('note_path')}`).pluck()
      for (const note of notes.all({ old: path }) as string[]) putAside(note)
    },

    /**
     * With another text, the note is a new one of the same name, and gets nothing. If the text is left out, because it
     * can't be read any more, the note is the last one of that name.
     */
    bringAttachmentsBack,
  }
}
