import type { TagSuggestion } from '../database/repositories/tags.ts'
import type { TagSuggestionJobs } from './tag-suggestion-jobs.ts'
import { callJobs } from '#desktop/worker-jobs.ts'

/** A note whose text is in the index. */
export interface NoteToTag {
  path: string
  title: string
  /** The modification time of the file from which the text was read. */
  modified: number | null
}

export interface SuggestedTags extends Pick<NoteToTag, 'path' | 'modified'> {
  tags: TagSuggestion[]
}

type Suggest = (notes: readonly NoteToTag[]) => Promise<SuggestedTags[]>

export interface TagSuggester {
  suggestTags: Suggest
  /** Call this when many notes are coming. */
  prepareForMany?(): void
  /** Call this when they are done. */
  rest?(): Promise<void>
}

/**
 * Suggests tags in workers. They start with the first note, since learning the words of a large vault takes a second.
 */
export function createTagSuggester(databaseFile: string, getNewNoteName: () => string = () => '') {
  const start = () => callJobs<TagSuggestionJobs>('tag-suggestions', databaseFile, ['learnWords', 'suggestTags'])
  const worker = start()
  /** A second worker, which takes half of the notes while there are many. */
  const helper = start()
  let isHelped = false
  const close = async (): Promise<void> => void (await Promise.all([worker.close(), helper.close()]))

  return {
    prepareForMany(): void {
      isHelped = true
      // If this fails, the following request reports why.
      for (const { learnWords } of [worker, helper]) learnWords().catch(() => {})
    },
    async suggestTags(notes: Parameters<Suggest>[0]): Promise<SuggestedTags[]> {
      const name = getNewNoteName()
      if (!isHelped) return worker.suggestTags(notes, name)
      const half = notes.length >> 1
      const both = [worker.suggestTags(notes.slice(half), name), helper.suggestTags(notes.slice(0, half), name)]
      return (await Promise.all(both)).flat()
    },
    /** Ends the workers after many notes: their knowledge takes much memory, and doesn't include the last notes. */
    async rest(): Promise<void> {
      if (!isHelped) return
      isHelped = false
      await close()
    },
    close,
  } satisfies TagSuggester & { close(): Promise<void> }
}
