import type { NoteAttachment } from '#shared/channels/attachments.ts'
import type { Connection } from '../types.ts'

export type AttachmentRow = NoteAttachment

export function createAttachmentsRepository(connection: Connection) {
  const insert = connection.prepare<[Omit<AttachmentRow, 'id'>]>(`
    INSERT INTO note_attachments (note_path, file_name, file_path, file_type, file_size, created_at)
    VALUES (@note_path, @file_name, @file_path, @file_type, @file_size, @created_at)`)
  const ofNote = connection.prepare<[string], AttachmentRow>(
    'SELECT * FROM note_attachments WHERE note_path = ? ORDER BY created_at DESC, id DESC',
  )
  const find = connection.prepare<[number], AttachmentRow>('SELECT * FROM note_attachments WHERE id = ?')
  const remove = connection.prepare<[number]>('DELETE FROM note_attachments WHERE id = ?')
  const removeOfNote = connection.prepare<[string]>('DELETE FROM note_attachments WHERE note_path = ?')
  const move = connection.prepare<[string, string]>('UPDATE note_attachments SET note_path = ? WHERE note_path = ?')

  return {
    addAttachment(notePath: string, fileName: string, filePath: string, kind: string, size: number): AttachmentRow {
      const row = {
        note_path: notePath,
        file_name: fileName,
        file_path: filePath,
        file_type: kind,
        file_size: size,
        created_at: Date.now(),
      }
      return { id: Number(insert.run(row).lastInsertRowid), ...row }
    },
    getAttachmentsForNote: (notePath: string): AttachmentRow[] => ofNote.all(notePath),
    getAttachmentById: (id: number): AttachmentRow | undefined => find.get(id),
    deleteAttachment: (id: number): boolean => remove.run(id).changes > 0,
    deleteAttachmentsForNote: (notePath: string): void => void removeOfNote.run(notePath),
    updateAttachmentNotePath: (oldNotePath: string, newNotePath: string): void =>
      void move.run(newNotePath, oldNotePath),
  }
}

export type AttachmentsRepository = ReturnType<typeof createAttachmentsRepository>
