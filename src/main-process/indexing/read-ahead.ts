import type { TaskExclusionSettings } from '#shared/markdown/index.ts'
import type { ParsedNote, parseNotes } from './parse-note.ts'
import { callJobs } from '#desktop/worker-jobs.ts'

/** A note that was parsed ahead. It is valid only while its file and the settings for tasks are unchanged. */
export interface NoteAhead {
  note: ParsedNote
  exclusion: TaskExclusionSettings
}

/** Undefined for a note that the caller has to read itself. */
export type NotesAhead = ReadonlyMap<string, NoteAhead | undefined>

export interface ReadAhead {
  /** Takes only as many notes as the disk gives within a moment. */
  read(paths: readonly string[]): Promise<NotesAhead>
  /** Ends the worker, which frees its memory. */
  rest(): Promise<void>
}

/** Reads and parses notes in a worker, while those before them are written. */
export function createReadAhead(loadExclusion: () => TaskExclusionSettings): ReadAhead {
  const { parseNotes: parse, close } = callJobs<{ parseNotes: typeof parseNotes }>('parse-notes', null, ['parseNotes'])
  return {
    async read(paths) {
      const exclusion = loadExclusion()
      const found = new Map<string, NoteAhead | undefined>()
      try {
        const notes = await parse(paths, exclusion)
        for (const [at, note] of notes.entries()) found.set(paths[at]!, note ? { note, exclusion } : undefined)
      } catch (error) {
        console.warn('[FTS5] Notes could not be read ahead:', error)
      }
      return found
    },
    rest: close,
  }
}
