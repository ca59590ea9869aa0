import {
  collectNoteTags,
  extractWikilinks,
  parseTasksOfNote,
  type ExtractedWikilink,
  type ParsedNoteTask,
  type TaskExclusionSettings,
} from '#shared/markdown/index.ts'
import { readVoiceNoteMeta, type VoiceNoteMeta } from '#shared/notes/index.ts'
import { readNoteForIndexing, type ReadNote } from './read-note.ts'

/** What the index stores of a note besides its full text. */
export interface NoteParts {
  links: ExtractedWikilink[]
  tags: string[]
  tasks: ParsedNoteTask[]
  voice: VoiceNoteMeta | null
}

export type ParsedNote = ReadNote & NoteParts

/** The most letters that one message between workers contains. */
const MOST_TEXT = 16 * 1024 * 1024

export const parseNote = (text: string, path: string, exclusion: TaskExclusionSettings): NoteParts => ({
  links: extractWikilinks(text),
  tags: collectNoteTags(text),
  tasks: parseTasksOfNote(text, path, exclusion),
  voice: readVoiceNoteMeta(text),
})

/**
 * Returns null for notes that the caller should read itself: missing or changing files, failures, and the rest once the
 * texts become too long for one message.
 */
export function parseNotes(paths: readonly string[], exclusion: TaskExclusionSettings): (ParsedNote | null)[] {
  let length = 0
  return paths.map((path) => {
    if (length > MOST_TEXT) return null
    try {
      const note = readNoteForIndexing(path)
      length += note?.text.length ?? 0
      return note && { ...note, ...parseNote(note.text, path, exclusion) }
    } catch {
      return null
    }
  })
}
