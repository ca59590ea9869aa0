import { getTransactionScope, type IndexDatabase } from '../database/index.ts'
import { isAppInboxPath } from './app-inbox.ts'

const NOTES_AT_ONCE = 25

interface Options {
  index: IndexDatabase
  removeEmbeddings(path: string): void
}

export function createPurges({ index, removeEmbeddings }: Options) {
  const connection = index.getDb()
  const inTurn = (work: () => void) => getTransactionScope(connection).step(() => connection.transaction(work)())

  function removeRows(path: string): void {
    // Before the notes row, whose cascade takes the chunks through which the vectors are found.
    removeEmbeddings(path)
    index.deleteNote(path)
    index.removeBacklinksForNote(path)
    index.updateTagsForNote(path, [])
    index.removeAutoTagsForNote(path)
    index.deleteActionItemsForNote(path)
    index.deleteKanbanBoard(path)
    index.deleteKanbanOrderForNote(path)
    index.deleteNoteSummaries(path)
    index.deleteAttachmentsForNote(path)
  }

  /** Removes all that the index holds of files that are gone. */
  async function purgeNotes(paths: readonly string[]): Promise<void> {
    const gone = paths.filter((path) => !isAppInboxPath(path))
    for (let from = 0; from < gone.length; from += NOTES_AT_ONCE) {
      const some = gone.slice(from, from + NOTES_AT_ONCE)
      await inTurn(() => {
        for (const path of some) removeRows(path)
        index.pruneOrphanTags()
        for (const path of some) index.removeFromIndex(path)
      })
    }
  }

  /** Tables of the vector store, which may never have opened. */
  function emptyEmbeddings(): void {
    try {
      connection.exec('DELETE FROM vec_chunks; DELETE FROM note_chunks')
    } catch {
      // Then they are not there.
    }
  }

  return {
    purgeNotes,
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
      console.log('[Database] AI data reset complete')
    },
  }
}
