import { isMarkdownNotePath } from '#shared/paths/index.ts'
import { type Connection, getTransactionScope } from '../../database/index.ts'
import { keepTurnShort } from '../../vault/files/index.ts'
import type { IndexReader } from '../reader/index-reader.ts'
import { completeChunkWords } from './chunk-words.ts'
import type { EmbeddingQueue } from './embedding-queue.ts'
import type { VectorStore } from './vector-store.ts'

const PATHS_AT_ONCE = 1000

/** In one statement, as chunks are stored meanwhile. No text need be read for it. */
const DIFFER = `
  SELECT (SELECT count(*) || ':' || total(rowid) FROM note_chunks) <>
    (SELECT count(*) || ':' || total(rowid) FROM vec_chunks_rowids) AS differ`
const HALVES = `
  SELECT * FROM (SELECT id FROM note_chunks EXCEPT SELECT rowid FROM vec_chunks_rowids)
  UNION ALL SELECT * FROM (SELECT rowid FROM vec_chunks_rowids EXCEPT SELECT id FROM note_chunks)`
/** The others are too large, or still to be indexed, which queues them. */
const DUE = `
  SELECT path, modified FROM notes
  WHERE path > ? AND indexed_modified IS NOT NULL AND (NOT EXISTS (SELECT 1 FROM note_chunks WHERE note_path = path)
    OR path IN (SELECT note_path FROM outdated_chunks))
  ORDER BY path LIMIT ${PATHS_AT_ONCE}`

interface Options {
  connection: Connection
  store: Pick<VectorStore, 'removeHalf'>
  queue: Pick<EmbeddingQueue, 'queueEmbeddingJob'>
  /** This has a worker of its own, since reading from a slow disk takes long and nothing else should wait for it. */
  reader: Pick<IndexReader, 'query' | 'close'>
}

export type Backfill = ReturnType<typeof createBackfill>

/** Has those notes embedded that never were, or that changed shortly before Yorv ended. */
export function createBackfill({ connection, store, queue, reader }: Options) {
  /** False again as soon as the vault is watched anew, since notes may have lost their embeddings. */
  let isDone = () => false

  async function removeHalves(): Promise<void> {
    const [row] = await reader.query(DIFFER)
    if (!row?.differ) return
    for (const { id } of await reader.query(HALVES)) {
      await getTransactionScope(connection).step(() => store.removeHalf(Number(id)))
      await keepTurnShort()
    }
  }

  async function queueDue(isEligible: (path: string) => boolean, isCurrent: () => boolean): Promise<void> {
    for (let after = ''; isCurrent();) {
      const notes = await reader.query(DUE, [after])
      for (const { path, modified } of notes as { path: string; modified: number | null }[]) {
        await keepTurnShort()
        if (!isCurrent()) return
        if (isMarkdownNotePath(path) && isEligible(path)) queue.queueEmbeddingJob(path, modified ?? 0)
        after = path
      }
      if (notes.length < PATHS_AT_ONCE) return
    }
  }

  return {
    /** Whether the queue holds all notes that are to be embedded. */
    isBackfillDone: () => isDone(),
    async backfillEmbeddings(isEligible: (path: string) => boolean, isCurrent: () => boolean): Promise<void> {
      try {
        await removeHalves()
        await queueDue(isEligible, isCurrent)
        isDone = isCurrent
        await completeChunkWords({ connection, reader, isCurrent })
      } finally {
        await reader.close()
      }
    },
  }
}
