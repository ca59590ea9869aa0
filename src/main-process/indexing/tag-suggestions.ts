import type { Connection } from '../database/index.ts'
import { createFullTextRepository } from '../database/repositories/full-text.ts'
import { createTagsRepository, type TagSuggestion } from '../database/repositories/tags.ts'
import { createAutoTagger } from './auto-tags.ts'
import { readNoteForIndexing } from './read-note.ts'
import { callJobs } from '#desktop/worker-jobs.ts'

export interface SuggestedTags {
  path: string
  /** The time of the file that was read. */
  modified: number | null
  tags: TagSuggestion[]
}

type Suggest = (notes: readonly { path: string; title: string }[]) => Promise<SuggestedTags[]>

export type TagSuggestionJobs = ReturnType<typeof createTagSuggestionJobs>

export function createTagSuggestionJobs(connection: Connection) {
  const tagger = createAutoTagger({ ...createTagsRepository(connection), ...createFullTextRepository(connection) })

  function suggest(path: string, title: string): SuggestedTags | null {
    try {
      const note = readNoteForIndexing(path)
      return note && { path, modified: note.modified, tags: tagger.suggestTags(note.text, title) }
    } catch (error) {
      console.error(`[AutoTag] Error for ${title}:`, error)
      return null
    }
  }

  return {
    learnWords: tagger.initVaultIndex,
    /** Notes that cannot be read are left out. */
    suggestTags: (notes: readonly { path: string; title: string }[]): SuggestedTags[] =>
      notes.map(({ path, title }) => suggest(path, title)).filter((found) => found !== null),
  }
}

export interface TagSuggester {
  suggestTags: Suggest
  /** Many notes are about to come. */
  prepareForMany?(): void
  /** They are done. */
  rest?(): Promise<void>
}

/** In workers: learning the vault's words takes seconds at each start, and using them as long as indexing a note. */
export function createTagSuggester(databaseFile: string) {
  const start = () => callJobs<TagSuggestionJobs>('tag-suggestions', databaseFile, ['learnWords', 'suggestTags'])
  const worker = start()
  /** Takes half of the notes while there are many. */
  const helper = start()
  let isHelped = false
  const close = async (): Promise<void> => void (await Promise.all([worker.close(), helper.close()]))

  return {
    prepareForMany(): void {
      isHelped = true
      // Suggesting reports what is wrong.
      for (const { learnWords } of [worker, helper]) learnWords().catch(() => {})
    },
    async suggestTags(notes: Parameters<Suggest>[0]): Promise<SuggestedTags[]> {
      if (!isHelped) return worker.suggestTags(notes)
      const half = notes.length >> 1
      const both = [worker.suggestTags(notes.slice(half)), helper.suggestTags(notes.slice(0, half))]
      return (await Promise.all(both)).flat()
    },
    /** What they know takes much memory, and was learned before the last notes came. */
    async rest(): Promise<void> {
      if (!isHelped) return
      isHelped = false
      await close()
    },
    close,
  } satisfies TagSuggester & { close(): Promise<void> }
}
