import type { Connection } from '../database/index.ts'
import { createFullTextRepository } from '../database/repositories/full-text.ts'
import { createTagsRepository } from '../database/repositories/tags.ts'
import { createAutoTagger } from './auto-tags.ts'
import { readNoteForIndexing } from './read-note.ts'
import type { SuggestedTags } from './tag-suggestions.ts'

export type TagSuggestionJobs = ReturnType<typeof createTagSuggestionJobs>

const FIRST_HEADING = /^# +(\S.*)$/m

export function createTagSuggestionJobs(connection: Connection) {
  const tagger = createAutoTagger({ ...createTagsRepository(connection), ...createFullTextRepository(connection) })

  function suggest(path: string, title: string, isUnnamed: (title: string) => boolean): SuggestedTags | null {
    try {
      const note = readNoteForIndexing(path)
      if (!note) return null
      // A name that Yorv has given says nothing of the note.
      const text = note.text.replace(FIRST_HEADING, (heading, name: string) => (isUnnamed(name) ? '' : heading))
      return { path, modified: note.modified, tags: tagger.suggestTags(text, isUnnamed(title) ? '' : title) }
    } catch (error) {
      console.error(`[AutoTag] Error for ${title}:`, error)
      return null
    }
  }

  return {
    learnWords: tagger.initVaultIndex,
    /** Notes that cannot be read are left out. */
    suggestTags(notes: readonly { path: string; title: string }[], newNoteName = ''): SuggestedTags[] {
      const isUnnamed = (title: string) =>
        title.startsWith(newNoteName) && /^\s*\d*$/.test(title.slice(newNoteName.length)) && newNoteName !== ''
      return notes.map(({ path, title }) => suggest(path, title, isUnnamed)).filter((found) => found !== null)
    },
  }
}
