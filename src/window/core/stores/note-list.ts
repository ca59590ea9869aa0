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

const IN_TREE = ['isDirectory', 'protected'] as const

/**
 * The records of a new listing with what only the old ones knew: a listing of files has neither texts nor the user's
 * decisions about a note. Where nothing has changed, everything stays the same object, and no screen is drawn again.
 */
export function keepKnownFields(old: NoteRecord[], listed: readonly NoteRecord[]): NoteRecord[] {
  const places = notePlaces(old)
  let standsAlike = old.length === listed.length
  let isSame = standsAlike
  const merged = listed.map((record, at) => {
    const place = places.get(record.path)
    if (place !== at) standsAlike = false
    const known = place === undefined ? undefined : old[place]
    if (!known) return record
    if (IN_TREE.some((field) => Boolean(known[field]) !== Boolean(record[field]))) {
      standsAlike = false
      return record
    }
    const next: NoteRecord = {
      ...record,
      name: known.name,
      content: record.content || known.content,
      quick_capture: record.quick_capture ?? known.quick_capture,
      lifecycle_override: record.lifecycle_override === undefined ? known.lifecycle_override : record.lifecycle_override,
    }
    const isKnown =
      +known.modified === +next.modified &&
      known.content === next.content &&
      Boolean(known.quick_capture) === Boolean(next.quick_capture) &&
      (known.lifecycle_override ?? null) === (next.lifecycle_override ?? null)
    if (isKnown) return known
    isSame = false
    return next
  })
  if (!standsAlike) return merged
  return isSame ? old : withSamePlaces(old, merged)
}
