/** Replaces the whole text of a note whose tasks have changed. */
export interface TaskMutation {
  kind: 'replace'
  path: string
  content: string
  /** The text that the note must have before the change. Null if it must not exist. */
  expected: string | null
}

/** `current` is what the note holds instead of the expected text; null if it doesn't exist. */
export type TaskMutationAnswer = { written: true; version: string } | { written: false; current: string | null }
