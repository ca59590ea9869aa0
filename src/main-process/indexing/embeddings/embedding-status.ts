import type { EmbeddingStatus } from '#shared/channels/assistant.ts'
import type { IndexReader } from '../reader/index-reader.ts'
import type { Backfill } from './backfill.ts'
import type { EmbeddingClient } from './embedding-client.ts'
import type { EmbeddingQueue } from './embedding-queue.ts'
import type { VectorStore } from './vector-store.ts'

/** Drawings in a note's form are none. */
const COUNT_NOTES = `
  SELECT count(*) AS count FROM notes
  WHERE (path LIKE '%.md' OR path LIKE '%.markdown') AND path NOT LIKE '%.excalidraw.md'`
const COUNT_EMBEDDED = 'SELECT count(DISTINCT note_path) AS count FROM note_chunks'

interface Options {
  client: Pick<EmbeddingClient, 'getModelState'>
  store: Pick<VectorStore, 'isVectorStoreReady' | 'vectorStoreFailure'>
  queue: Pick<EmbeddingQueue, 'getEmbeddingQueueLength' | 'getEmbeddingProgress'>
  backfill: Pick<Backfill, 'isBackfillDone'>
  query: IndexReader['query']
}

export function createEmbeddingStatus({ client, store, queue, backfill, query }: Options) {
  const count = async (sql: string) => Number((await query(sql))[0]?.count)

  return async (): Promise<EmbeddingStatus> => {
    const ready = store.isVectorStoreReady()
    const totalNotes = await count(COUNT_NOTES)
    const embeddedNotes = ready ? await count(COUNT_EMBEDDED) : 0
    const waiting = queue.getEmbeddingQueueLength()
    const model = client.getModelState()
    return {
      ready,
      totalNotes,
      embeddedNotes,
      waitingNotes: backfill.isBackfillDone() ? waiting : Math.max(waiting, totalNotes - embeddedNotes),
      ...model,
      failure: store.vectorStoreFailure || model.failure,
      progress: queue.getEmbeddingProgress(),
    }
  }
}
