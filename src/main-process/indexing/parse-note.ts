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
/** What the user saves meanwhile waits for this. */
const LONGEST_MS = 500

export const parseNote = (text: string, path: string, exclusion: TaskExclusionSettings): NoteParts => ({
  links: extractWikilinks(text),
  tags: collectNoteTags(text),
  tasks: parseTasksOfNote(text, path, exclusion),
  voice: readVoiceNoteMeta(text),
})

/**
 * Stops early if the disk is slow, or the texts become too long for one message. Returns null for notes that the caller should
 * read itself, such as missing or changing files.
 */
export function parseNotes(paths: readonly string[], exclusion: TaskExclusionSettings): (ParsedNote | null)[] {
  const notes: (ParsedNote | null)[] = []
  const end = performance.now() + LONGEST_MS
  let length = 0
  for (const path of paths) {
    if (length > MOST_TEXT || performance.now() > end) break
    try {
      const note = readNoteForIndexing(path)
      length += note?.text.length ?? 0
      notes.push(note && { ...note, ...parseNote(note.text, path, exclusion) })
    } catch {
      notes.push(null)
    }
  }
  return notes
}
