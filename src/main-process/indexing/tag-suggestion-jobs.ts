import type { Connection } from '../database/index.ts'
import { createFullTextRepository } from '../database/repositories/full-text.ts'
import { createTagsRepository } from '../database/repositories/tags.ts'
import { createAutoTagger } from './auto-tags.ts'
import type { NoteToTag, SuggestedTags } from './tag-suggestions.ts'

export type TagSuggestionJobs = ReturnType<typeof createTagSuggestionJobs>

const FIRST_HEADING = /^# +(\S.*)$/m

export function createTagSuggestionJobs(connection: Connection) {
  const textOf = connection.prepare<[path: string], string>('SELECT c2 FROM notes_fts_content WHERE c0 = ?').pluck()
  const tagger = createAutoTagger({ ...createTagsRepository(connection), ...createFullTextRepository(connection) })

  function suggest({ path, title }: NoteToTag, isUnnamed: (title: string) => boolean): SuggestedTags | null {
    try {
      const indexed = textOf.get(path)
      if (indexed === undefined) return null
      // A name that Yorv has given says nothing of the note.
      const text = indexed.replace(FIRST_HEADING, (heading, name: string) => (isUnnamed(name) ? '' : heading))
      return { path, tags: tagger.suggestTags(text, isUnnamed(title) ? '' : title) }
    } catch (error) {
      console.error(`[AutoTag] Error for ${title}:`, error)
      return null
    }
  }

  return {
    /** Notes that are no longer in the index are left out. */
    suggestTags(notes: readonly NoteToTag[], newNoteName = ''): SuggestedTags[] {
      const isUnnamed = (title: string) =>
        title.startsWith(newNoteName) && /^\s*\d*$/.test(title.slice(newNoteName.length)) && newNoteName !== ''
      return notes.map((note) => suggest(note, isUnnamed)).filter((found) => found !== null)
    },
  }
}
