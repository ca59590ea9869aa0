import type { NoteRecord } from '../services/note-records.ts'

type Places = ReadonlyMap<string, number>

/** Where each record stands in its list. Lists with the same entries in the same order share one map. */
const known = new WeakMap<readonly NoteRecord[], Places>()

export function notePlaces(notes: readonly NoteRecord[]): Places {
  let places = known.get(notes)
  if (!places) {
    const found = new Map<string, number>()
    notes.forEach(({ path }, at) => found.has(path) || found.set(path, at))
    known.set(notes, (places = found))
  }
  return places
}

export const findNote = (notes: readonly NoteRecord[], path: string): NoteRecord | undefined =>
  notes[notePlaces(notes).get(path) ?? -1]

/** Marks a list as the other one with only the fields of some records changed. */
export function withSamePlaces<List extends readonly NoteRecord[]>(old: readonly NoteRecord[], next: List): List {
  known.set(next, notePlaces(old))
  return next
}

/** Whether the same entries stand in both, so that a tree made of one also fits the other. */
export const haveSamePlaces = (one: readonly NoteRecord[], other: readonly NoteRecord[]): boolean =>
  one === other || notePlaces(one) === notePlaces(other)

/** Saves come every second, so a change of one note must not cost a walk through all. */
export function changeNote(notes: NoteRecord[], path: string, changes: Partial<Omit<NoteRecord, 'path' | 'name'>>): NoteRecord[] {
  const at = notePlaces(notes).get(path)
  return at === undefined ? notes : withSamePlaces(notes, notes.with(at, { ...notes[at]!, ...changes }))
}
