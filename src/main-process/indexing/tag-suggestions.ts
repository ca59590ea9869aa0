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
    /** Notes that cannot be read are left out. */
    suggestTags: (notes: readonly { path: string; title: string }[]): SuggestedTags[] =>
      notes.map(({ path, title }) => suggest(path, title)).filter((found) => found !== null),
  }
}

export type TagSuggester = Pick<ReturnType<typeof createTagSuggester>, 'suggestTags'>

/** In a worker: learning the vault's words takes seconds at each start, and using them as long as indexing a note. */
export const createTagSuggester = (databaseFile: string) =>
  callJobs<TagSuggestionJobs>('tag-suggestions', databaseFile, ['suggestTags'])
