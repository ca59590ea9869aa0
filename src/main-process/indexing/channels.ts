import { z } from 'zod'
import { LARGEST_INDEXED_NOTE } from '#shared/notes/index.ts'
import { handleChecked } from '../channels/index.ts'
import { getTransactionScope } from '../database/index.ts'
import { createLocalFileSystem } from '../vault/files/index.ts'
import type { Context } from './context.ts'
import { followTaskSettings } from './follow-task-settings.ts'
import type { Indexing } from './indexing.ts'

const files = createLocalFileSystem()

const LONGEST_TITLE = 4096
/** This many letters of a note show what it is about. */
const ENOUGH_TO_COMPARE = 2000

const atMost = (bytes: number) => z.string().refine((text) => text.length <= bytes && Buffer.byteLength(text) <= bytes)
const mentionSearchSchema = z.object({
  notePath: z.string(),
  noteName: z.string().max(LONGEST_TITLE),
  after: z.number(),
  limit: z.number(),
})
const pathSchema = z.string().min(1)
const titleSchema = atMost(LONGEST_TITLE)
const noteContentSchema = z.tuple([pathSchema, titleSchema, atMost(LARGEST_INDEXED_NOTE)])
const notesSchema = z.array(z.object({ path: pathSchema, title: titleSchema }))

/** What windows ask of the index itself. */
export function registerIndexingHandlers({
  channels,
  index,
  indexing,
  assertInsideVault,
}: Pick<Context, 'channels' | 'index' | 'assertInsideVault'> & { indexing: Indexing }): void {
  channels.handle('remove-embeddings', async (_page, path) => {
    await getTransactionScope(index.getDb()).step(() => indexing.removeEmbeddings(path))
    return true as const
  })

  // Only the size of the text is used: the queue reads the note from the disk.
  const noteContent = {
    schema: noteContentSchema,
    input: (...note: unknown[]) => note,
    reason: 'invalid payload (bad type or oversized title/content)',
    refusal: false,
  }
  handleChecked(channels, 'index-note-content', noteContent, (_page, [path, title]) => {
    indexing.indexChangedNote(path, title)
    return true
  })

  handleChecked(channels, 'index-notes', { schema: notesSchema, refusal: false }, (_page, notes) => {
    for (const { path, title } of notes) indexing.indexNoteInTurn(path, title)
    return true
  })

  const mentionSearch = { schema: mentionSearchSchema, refusal: { mentions: [], next: null } }
  handleChecked(channels, 'find-unlinked-mentions', mentionSearch, (_page, search) =>
    indexing.reader.findMentions(search),
  )

  channels.handle('get-index-queue-length', () => indexing.getIndexQueueLength())

  const isSemantic = () => indexing.isVectorStoreReady() && indexing.isEmbeddingModelReady()

  channels.handle('prepare-search', () => indexing.reader.prepare())
  channels.handle('other-spellings', (_page, text) => indexing.reader.otherSpellings(text))

  channels.handle('semantic-search', async (_page, query, limit, filter) => {
    const count = limit || 10
    try {
      if (isSemantic()) {
        const [vector, byWords] = await Promise.all([
          indexing.embedText(query),
          indexing.reader.searchContent(query, count * 2, null, filter),
        ])
        return await indexing.reader.hybridSearch({ query, vector, byWords, limit: count, filter })
      }
    } catch (error) {
      console.error('[SemanticSearch] Error:', error)
    }
    void indexing.reviveEmbeddings()
    const byWords = await indexing.reader.searchContent(query, count, null, filter)
    return byWords.map(({ path, title, snippet }) => ({ path, title, snippet, score: 0, source: 'fts' as const }))
  })

  channels.handle('get-similar-notes', async (_page, path, limit) => {
    const count = limit || 5
    if (!isSemantic()) return []
    try {
      assertInsideVault(path)
      const vector = await indexing.embedText((await files.readFile(path)).slice(0, ENOUGH_TO_COMPARE))
      const similar = await indexing.reader.findSimilar(vector, count + 1)
      return similar
        .filter(({ notePath }) => notePath !== path)
        .slice(0, count)
        .map(({ notePath, title, similarity }) => ({ path: notePath, title, similarity }))
    } catch (error) {
      console.error('[SemanticSearch] get-similar-notes error:', error)
      return []
    }
  })

  channels.handle('get-embedding-status', () => indexing.getEmbeddingStatus())

  channels.handle('reset-ai-data', async () => {
    try {
      await indexing.resetAIData()
      return true
    } catch (error) {
      console.error('[Main] Reset AI data error:', error)
      return false
    }
  })
}

export function registerPurgeTasksHandler({
  channels,
  pages,
  index,
}: Pick<Context, 'channels' | 'pages' | 'index'>): void {
  channels.handle('purge-tasks-for-excluded-folders', async () => {
    const result = await getTransactionScope(index.getDb()).step(() => {
      followTaskSettings(index)
      return index.purgeTasksForExcludedFolders()
    })
    for (const notePath of result.purgedNotePaths) pages.broadcast('action-items-changed', { notePath })
    return result
  })
}
