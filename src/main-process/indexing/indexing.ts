import type { IndexDatabase } from '../database/index.ts'
import { backfillActionItems } from './backfill-tasks.ts'
import type { EmbeddingClient } from './embeddings/embedding-client.ts'
import { EmbeddingQueue } from './embeddings/embedding-queue.ts'
import { openVectorStore } from './embeddings/vector-store.ts'
import { createNoteIndexer, type TagSuggester } from './index-notes.ts'
import { NoteIndexQueue } from './note-index-queue.ts'
import { createPurges } from './purge-notes.ts'
import { createIndexReader } from './reader/index-reader.ts'

interface Options {
  index: IndexDatabase
  getVaultPath(): string | null
  suggestTags: TagSuggester
  embeddings: EmbeddingClient
}

export type Indexing = ReturnType<typeof createIndexing>

/** Keeps the index true to the vault's files. */
export function createIndexing({ index, getVaultPath, suggestTags, embeddings }: Options) {
  const connection = index.getDb()
  const store = openVectorStore(connection)
  const embeddingQueue = new EmbeddingQueue({ connection, client: embeddings, store })
  const { queueEmbeddingJob, getEmbeddingQueueLength, getEmbeddingProgress, setSemanticSearchEnabled } = embeddingQueue
  const indexNotes = createNoteIndexer({ index, getVaultPath, suggestTags, onIndexed: queueEmbeddingJob })
  const noteQueue = new NoteIndexQueue({ connection, indexNotes })

  return {
    /** Searches of any length, beside the connection that writes. */
    reader: createIndexReader(connection.name),
    ...embeddings,
    ...store,
    ...createPurges({ index, removeEmbeddings: store.removeEmbeddings }),
    /** Has the note read from the disk and indexed soon. */
    indexNoteContent: (path: string, title: string): void => noteQueue.add(path, title),
    getIndexQueueLength: (): number => noteQueue.length,
    setOnIndexingComplete: (callback: () => void): void => noteQueue.setOnIndexingComplete(callback),
    queueEmbeddingJob,
    getEmbeddingQueueLength,
    getEmbeddingProgress,
    setSemanticSearchEnabled,
    backfillActionItems: (days?: number): Promise<number> => backfillActionItems(index, days),
  }
}
