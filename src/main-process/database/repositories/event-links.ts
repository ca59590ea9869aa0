import type { Connection } from '../types.ts'

export interface EventNoteLink {
  event_id: string
  note_path: string
  calendar_id: string | null
  account_email: string | null
  created_at: number
}

/** Which note belongs to which calendar event. */
export function createEventLinksRepository(connection: Connection) {
  const upsert = connection.prepare<[string, string, string | null, string | null, number]>(`
    INSERT INTO event_note_links (event_id, note_path, calendar_id, account_email, created_at) VALUES (?, ?, ?, ?, ?)
    ON CONFLICT (event_id) DO UPDATE SET
      note_path = excluded.note_path, calendar_id = excluded.calendar_id, account_email = excluded.account_email`)
  const find = connection.prepare<[string], EventNoteLink>('SELECT * FROM event_note_links WHERE event_id = ?')
  const ofNote = connection.prepare<[string], EventNoteLink>('SELECT * FROM event_note_links WHERE note_path = ?')
  const remove = connection.prepare<[string]>('DELETE FROM event_note_links WHERE event_id = ?')
  const removeOfNote = connection.prepare<[string]>('DELETE FROM event_note_links WHERE note_path = ?')
  const move = connection.prepare<[string, string]>('UPDATE event_note_links SET note_path = ? WHERE note_path = ?')

  return {
    setEventNoteLink: (
      eventId: string,
      notePath: string,
      calendarId: string | null = null,
      accountEmail: string | null = null,
    ): void => void upsert.run(eventId, notePath, calendarId, accountEmail, Date.now()),
    getEventNoteLink: (eventId: string): EventNoteLink | undefined => find.get(eventId),
    getEventLinksByNotePath: (notePath: string): EventNoteLink[] => ofNote.all(notePath),
    deleteEventNoteLink: (eventId: string): void => void remove.run(eventId),
    deleteEventLinksForNote: (notePath: string): void => void removeOfNote.run(notePath),
    updateEventLinkPath: (oldNotePath: string, newNotePath: string): void => void move.run(newNotePath, oldNotePath),
  }
}
