import type { Connection } from '../database/index.ts'
import { createFullTextRepository } from '../database/repositories/full-text.ts'
import { createTagsRepository } from '../database/repositories/tags.ts'
import { createAutoTagger } from './auto-tags.ts'
import { readNoteForIndexing } from './read-note.ts'
import type { SuggestedTags } from './tag-suggestions.ts'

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
