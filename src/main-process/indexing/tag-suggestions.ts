import type { TagSuggestion } from '../database/repositories/tags.ts'
import type { TagSuggestionJobs } from './tag-suggestion-jobs.ts'
import { callJobs } from '#desktop/worker-jobs.ts'

/** A note whose text is in the index. */
export interface NoteToTag {
  path: string
  title: string
}

export interface SuggestedTags {
  path: string
  tags: TagSuggestion[]
}

export interface TagSuggester {
  suggestTags(notes: readonly NoteToTag[]): Promise<SuggestedTags[]>
  close?(): Promise<void>
}

/** Suggests tags in a worker. It starts with the first note, since learning the words of a large vault takes a second. */
export function createTagSuggester(databaseFile: string, getNewNoteName: () => string = () => ''): TagSuggester {
  const worker = callJobs<TagSuggestionJobs>('tag-suggestions', databaseFile, ['suggestTags'])
  return {
    suggestTags: (notes) =>
      worker.suggestTags(
        notes.map(({ path, title }) => ({ path, title })),
        getNewNoteName(),
      ),
    close: worker.close,
  }
}
