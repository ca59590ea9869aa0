import { existsSync } from 'node:fs'
import { isAtOrBelow, isLockedFilePath, LOCKED_FILE_SUFFIX, stripLockedSuffix } from '#shared/paths/index.ts'
import { forgetKeptVaults, getTransactionScope, type IndexDatabase } from '../database/index.ts'
import { findAwayDisks } from '../vault/files/index.ts'
import { isAppInboxPath } from './app-inbox.ts'
import { createNotesAside } from './notes-aside.ts'

const NOTES_AT_ONCE = 25
/** More notes than can be purged between a note and the encrypted file that replaces it. */
const LAST_PURGED = 1000

interface Options {
  index: IndexDatabase
  getVaultPath(): string | null
  removeEmbeddings(path: string): void
}

export function createPurges({ index, getVaultPath, removeEmbeddings }: Options) {
  const connection = index.getDb()
  const inTurn = (work: () => void) => getTransactionScope(connection).step(() => connection.transaction(work)())

  /** All that lists, tasks and searches find of the notes. */
  function removeIndexed(paths: readonly string[]): void {
    for (const path of paths) {
      // Before the notes row, whose cascade takes the chunks through which the vectors are found.
      removeEmbeddings(path)
      index.deleteNote(path)
      index.removeBacklinksForNote(path)
      index.updateTagsForNote(path, [])
      index.removeAutoTagsForNote(path)
      index.deleteActionItemsForNote(path)
      index.deleteKanbanBoard(path)
      index.deleteNoteSummaries(path)
    }
    index.pruneOrphanTags()
    for (const path of paths) index.removeFromIndex(path)
  }

  const aside = createNotesAside({ index, removeIndexed })
  let lastPurged: string[] = []

  /**
   * Handles a note that was protected on another device as if it had been protected here. Its words are erased, and its
   * pin and files move to the encrypted file.
   */
  const becomeProtected = (path: string) => index.protectNote(path, path + LOCKED_FILE_SUFFIX)

  /** Removes all that the index holds of files that are gone. Those on a disk that was taken out come back with it. */
  async function purgeNotes(paths: readonly string[]): Promise<void> {
    const vault = getVaultPath()
    const disks = vault ? findAwayDisks(vault) : []
    const isAway = (path: string) => disks.some((disk) => isAtOrBelow(path, disk))
    await aside.putNotesAside(paths.filter(isAway))
    const gone = paths.filter((path) => !isAppInboxPath(path) && !isAway(path))
    const isProtected = (path: string) => existsSync(path + LOCKED_FILE_SUFFIX) && index.getNote(path)
    await Promise.all(gone.filter(isProtected).map(becomeProtected))
    lastPurged = [...lastPurged, ...gone].slice(-LAST_PURGED)
    for (let from = 0; from < gone.length; from += NOTES_AT_ONCE) {
      const some = gone.slice(from, from + NOTES_AT_ONCE)
      await inTurn(() => {
        for (const path of some) {
          index.putAttachmentsAside(path)
          index.deleteKanbanOrderForNote(path)
        }
        removeIndexed(some)
      })
    }
  }

  /** Tables of the vector store, which may never have opened. */
  function emptyEmbeddings(): void {
    try {
      connection.exec('DELETE FROM vec_chunks; DELETE FROM note_chunks')
    } catch {
      // The tables don't exist.
    }
  }

  return {
    purgeNotes,
    ...aside,
    /** Another device or program has protected a note, and its plain file may have gone before the sealed one came. */
    async sealedFileAdded(sealed: string): Promise<void> {
      const path = stripLockedSuffix(sealed)
      if (!isLockedFilePath(sealed) || !lastPurged.includes(path)) return
      await inTurn(() => index.bringAttachmentsBack(path))
      await becomeProtected(path)
    },
    purgeNoteMetadata: (path: string): Promise<void> => purgeNotes([path]),
    clearAllIndexData: (): Promise<void> =>
      inTurn(() => {
        emptyEmbeddings()
        connection.exec(`
          DELETE FROM notes; DELETE FROM notes_fts; DELETE FROM note_tags; DELETE FROM tags; DELETE FROM auto_tags;
          DELETE FROM backlinks; DELETE FROM action_items; DELETE FROM note_summaries`)
      }),
    async resetAIData(): Promise<void> {
      await inTurn(() => {
        connection.exec('DELETE FROM ask_brain_messages; DELETE FROM ask_brain_chats')
        emptyEmbeddings()
      })
      await getTransactionScope(connection).step(() => forgetKeptVaults(connection))
      console.log('[Database] AI data reset complete')
    },
  }
}
