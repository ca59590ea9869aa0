/** Replaces the whole text of a note whose tasks have changed. */
export interface TaskMutation {
  kind: 'replace'
  path: string
  content: string
  /** What the note must hold now; null if it must not exist. */
  expected: string | null
}

/** `current` is what the note holds instead of the expected text; null if it doesn't exist. */
export type TaskMutationAnswer = { written: true } | { written: false; current: string | null }
