import { isKanbanBoardPath, type TaskExclusionSettings } from '#shared/markdown/index.ts'
import { isBelow, isDrawingPath } from '#shared/paths/index.ts'
import { getTransactionScope, type IndexDatabase, noteFileFailure, resumeFullTextMoves } from '../database/index.ts'
import { createExcludedCheck } from '../vault/ignored-paths.ts'
import { isPathInside } from '../vault/is-path-inside.ts'
import { backfillActionItems } from './backfill-tasks.ts'
import { createBackfill } from './embeddings/backfill.ts'
import { renewDamagedChunkWords } from './embeddings/chunk-words.ts'
import type { EmbeddingClient } from './embeddings/embedding-client.ts'
import { EmbeddingQueue } from './embeddings/embedding-queue.ts'
import { createCheckpoints } from './checkpoints.ts'
import { createEmbeddingStatus } from './embeddings/embedding-status.ts'
import { openVectorStore } from './embeddings/vector-store.ts'
import { followTaskSettings } from './follow-task-settings.ts'
import { createNoteIndexer } from './index-notes.ts'
import { NoteIndexQueue } from './note-index-queue.ts'
import { createPurges } from './purge-notes.ts'
import { createReadAhead } from './read-ahead.ts'
import { createIndexReader } from './reader/index-reader.ts'
import { createTagSuggester, type TagSuggester } from './tag-suggestions.ts'

interface Options {
  index: IndexDatabase
  getVaultPath(): string | null
  /** The setting; none by default. */
  getExcludedFolders?(): string
  /** The name that new notes get, from which no tags are suggested. */
  getNewNoteName?(): string
  embeddings: EmbeddingClient
  tagger?: TagSuggester
}

const isInTemplates = (path: string, { templates }: TaskExclusionSettings) =>
  templates !== '' && isBelow(path, templates)

export type Indexing = ReturnType<typeof createIndexing>

/** Keeps the index up to date with the vault's files. */
export function createIndexing({
  index,
  getVaultPath,
  getExcludedFolders = () => '',
  getNewNoteName,
  embeddings,
  tagger = createTagSuggester(index.getDb().name, getNewNoteName),
}: Options) {
  const connection = index.getDb()
  const store = openVectorStore(connection)
  const readerFailed = (error: unknown) => noteFileFailure(connection, error)
  const reader = createIndexReader(connection.name, readerFailed, getVaultPath)
  const longReader = createIndexReader(connection.name, readerFailed)
  const embeddingQueue = new EmbeddingQueue({ connection, client: embeddings, store })
  const { queueEmbeddingJob, setSemanticSearchEnabled } = embeddingQueue
  const backfillReader = createIndexReader(connection.name, readerFailed)
  const backfill = createBackfill({ connection, store, queue: embeddingQueue, reader: backfillReader })
  const indexer = createNoteIndexer({
    index,
    getVaultPath,
    createExcludedCheck() {
      const vault = getVaultPath()
      const isExcluded = createExcludedCheck(vault ?? '', getExcludedFolders())
      // The vault may have been left while the note was written.
      return (path) => !isPathInside(path, vault) || isExcluded(path)
    },
    // Earlier versions embedded drawings as well.
    onWritten: (path) => (isDrawingPath(path) ? store.removeEmbeddings(path) : store.setChunksOutdated(path)),
    onIndexed: queueEmbeddingJob,
  })
  const readAhead = createReadAhead(index.loadTaskExclusionSettings)
  const noteQueue = new NoteIndexQueue({
    indexer,
    tagger,
    readAhead,
    checkpoints: createCheckpoints(connection),
    getsSuggestions: (path) =>
      !isDrawingPath(path) && !isKanbanBoardPath(path) && !isInTemplates(path, index.loadTaskExclusionSettings()),
  })

  return {
    /** Searches in workers, so that long ones don't block the connection that writes. */
    reader,
    /** Runs counts and lists over the whole vault in another worker, so that no search has to wait for them. */
    longRead: longReader.query,
    isWordIndexSound: longReader.isWordIndexSound,
    renewDamagedChunkWords: async () =>
      store.isVectorStoreReady() &&
      renewDamagedChunkWords({ connection, reader: longReader, isCurrent: () => connection.open }),
    /** Call this before the index closes, because only the last connection can delete the database's log. */
    async closeReaders(): Promise<void> {
      await Promise.all([reader.close(), longReader.close(), backfillReader.close(), tagger.close?.()])
    },
    ...embeddings,
    ...store,
    ...createPurges({ index, getVaultPath, removeEmbeddings: store.removeEmbeddings }),
    /** Indexes a note that was just written before all waiting notes. */
    indexNoteContent: (path: string, title: string): void => noteQueue.addWritten(path, title),
    /** Indexes a note whose change the watcher reported. If Yorv saved the note itself, it is indexed already. */
    indexChangedNote(path: string, title: string): void {
      if (!indexer.isCurrent(path, title)) noteQueue.addWritten(path, title)
    },
    /** Indexes a note after those that wait already. */
    indexNoteInTurn: (path: string, title: string): void => noteQueue.add(path, title),
    /** Runs `change`, which puts the tables of another vault in the place of these, while no note is being indexed. */
    async changeVault(change: () => Promise<void>): Promise<void> {
      await noteQueue.forgetAll()
      embeddingQueue.forgetWaiting()
      // It suggests the tags and words of the vault that it has learned.
      await tagger.close?.()
      await change()
      await getTransactionScope(connection).step(() => followTaskSettings(index))
      resumeFullTextMoves(connection).catch((error) =>
        console.error('[Database] Could not move the full text of a folder:', error),
      )
    },
    untilNotesIndexed: (): Promise<void> => noteQueue.untilDone(),
    getIndexQueueLength: (): number => noteQueue.length,
    setOnIndexingComplete: (callback: () => void): void => noteQueue.setOnIndexingComplete(callback),
    setSemanticSearchEnabled,
    backfillEmbeddings: backfill.backfillEmbeddings,
    getEmbeddingStatus: createEmbeddingStatus({
      client: embeddings,
      store,
      queue: embeddingQueue,
      backfill,
      query: longReader.query,
    }),
    backfillActionItems: (days?: number): Promise<number> => backfillActionItems(index, days),
  }
}
