import { existsSync, statSync } from 'node:fs'
import type { VaultEntry } from '#shared/channels/index.ts'
import { forwardSlashPath, isBelow, noteBaseName, takeFreeName } from '#shared/paths/index.ts'
import { errorText, type IpcResult } from '#shared/result.ts'
import { getTransactionScope } from '../../database/index.ts'
import { createLockedFileApi } from '../../vault/files/index.ts'
import { writeNoteText } from '../../vault/note-texts/index.ts'
import { findProtectedRoot } from '../../vault/protection/index.ts'
import type { Context } from '../context.ts'
import type { MeetingNoteEvent } from '../input-schemas.ts'
import { meetingNoteName, meetingNoteTemplate } from './meeting-note.ts'

const MEETINGS_FOLDER = 'Meetings - Yorv'

type Created = IpcResult<{ path: string; alreadyExisted: boolean }>

type Given = Pick<Context, 'index' | 'indexing' | 'getVaultPath' | 'assertInsideVault'> & {
  tellFolderAdded(folder: VaultEntry): void
}

/** Creates one note for each event. The event's key finds it again. */
export function createMeetingNotes({ index, indexing, getVaultPath, assertInsideVault, tellFolderAdded }: Given) {
  const files = createLockedFileApi()
  const inTurn = <Result>(work: () => Result) => getTransactionScope(index.getDb()).step(work)
  /** A second click must not make a second note. */
  const running = new Map<string, Promise<Created>>()

  /** Null when the event has no note, or none in this vault any more. */
  function findMeetingNote(eventKey: string): string | null {
    const path = index.getEventNoteLink(eventKey)?.note_path
    const vault = getVaultPath()
    if (!path || !vault || !isBelow(path, forwardSlashPath(vault))) return null
    return existsSync(path) ? path : null
  }

  async function ensureFolder(vault: string): Promise<string> {
    const folder = `${forwardSlashPath(vault)}/${MEETINGS_FOLDER}`.replace(/\/{2,}/g, '/')
    assertInsideVault(folder, vault)
    if (await findProtectedRoot(files, folder, vault)) {
      throw new Error(`The folder "${MEETINGS_FOLDER}" is password protected, so no note can be created in it.`)
    }
    if (!(await files.exists(folder))) {
      await files.mkdir(folder)
      const { name, isDirectory, modified, created, size } = await files.stat(folder)
      tellFolderAdded({ name, path: folder, isDirectory, modified, created, size })
    }
    return folder
  }

  /** Under the first free name. */
  async function writeNote(folder: string, vault: string, event: MeetingNoteEvent): Promise<string> {
    const name = `${folder}/${meetingNoteName(event)}`
    return takeFreeName(
      `${name}.md`,
      (count) => `${name} (${count}).md`,
      async (path) => {
        assertInsideVault(path, vault)
        const answer = await writeNoteText(path, meetingNoteTemplate(event), { expected: null })
        return 'version' in answer ? path : null
      },
    )
  }

  async function create(event: MeetingNoteEvent): Promise<Created> {
    const vault = getVaultPath()
    if (!vault) return { success: false, error: 'No vault configured' }
    const existing = findMeetingNote(event.eventKey)
    if (existing) return { success: true, path: existing, alreadyExisted: true }
    try {
      const path = await writeNote(await ensureFolder(vault), vault, event)
      const { birthtimeMs, mtimeMs } = statSync(path)
      const title = noteBaseName(path)
      await inTurn(() => {
        // The user may have opened another vault meanwhile, whose index must not get the note.
        if (getVaultPath() !== vault) return
        index.upsertNote({
          path,
          title,
          created: Math.round(birthtimeMs),
          modified: Math.round(mtimeMs),
          quick_capture: 0,
        })
        index.setEventNoteLink(event.eventKey, path, event.calendarId, event.accountEmail)
      })
      indexing.indexNoteContent(path, title)
      return { success: true, path, alreadyExisted: false }
    } catch (error) {
      console.error('[CreateMeetingNoteService] failed:', error)
      return { success: false, error: errorText(error) }
    }
  }

  return {
    findMeetingNote,
    createMeetingNote(event: MeetingNoteEvent): Promise<Created> {
      let note = running.get(event.eventKey)
      if (!note) {
        note = create(event).finally(() => running.delete(event.eventKey))
        running.set(event.eventKey, note)
      }
      return note
    },
    clearEventLink: (eventKey: string): Promise<void> => inTurn(() => index.deleteEventNoteLink(eventKey)),
  }
}
