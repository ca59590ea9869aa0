import { fileNameOf } from '../models/note-paths.ts'
import type { NoteRecord } from '../services/note-records.ts'

/** How a list came from the one before, for whoever keeps something that is made of the whole list. */
export type NoteListChange =
  | { added: readonly NoteRecord[] }
  | { removed: string }
  | { renamed: { from: string; to: string } }

/** Lists with the same entries in the same order share one. Numbers tell them apart: a reference would keep every old list. */
interface Layout {
  id: number
  places?: Map<string, number>
  since?: { id: number; change: NoteListChange }
}

let lastId = 0
const layouts = new WeakMap<readonly NoteRecord[], Layout>()

function layoutOf(notes: readonly NoteRecord[]): Layout {
  let layout = layouts.get(notes)
  if (!layout) layouts.set(notes, (layout = { id: ++lastId }))
  return layout
}

function placesOf(notes: readonly NoteRecord[]): Map<string, number> {
  const layout = layoutOf(notes)
  if (!layout.places) {
    layout.places = new Map()
    for (let at = notes.length - 1; at >= 0; at--) layout.places.set(notes[at]!.path, at)
  }
  return layout.places
}

/** -1 when the list has no such path. A list that was extended shares its places with the longer one. */
function placeOf(notes: readonly NoteRecord[], path: string, places = placesOf(notes)): number {
  const at = places.get(path) ?? -1
  return notes[at]?.path === path ? at : -1
}

export const findNote = (notes: readonly NoteRecord[], path: string): NoteRecord | undefined => notes[placeOf(notes, path)]

/** Marks a list as the other one with only the fields of some records changed. */
export function withSamePlaces<List extends readonly NoteRecord[]>(old: readonly NoteRecord[], next: List): List {
  layouts.set(next, layoutOf(old))
  return next
}

/** Null when both have the same entries, undefined when nobody knows what has changed. */
export function changeBetween(before: readonly NoteRecord[], after: readonly NoteRecord[]): NoteListChange | null | undefined {
  const [old, { id, since }] = [layoutOf(before), layoutOf(after)]
  if (old.id === id) return null
  return since?.id === old.id ? since.change : undefined
}

function derive(old: readonly NoteRecord[], next: NoteRecord[], change: NoteListChange, places?: Map<string, number>): NoteRecord[] {
  layouts.set(next, { id: ++lastId, places, since: { id: layoutOf(old).id, change } })
  return next
}

/** Saves come every second, so a change of one note must not cost a walk through all. */
export function changeNote(notes: NoteRecord[], path: string, changes: Partial<Omit<NoteRecord, 'path' | 'name'>>): NoteRecord[] {
  const at = placeOf(notes, path)
  return at < 0 ? notes : withSamePlaces(notes, notes.with(at, { ...notes[at]!, ...changes }))
}

/** Adds what is new; the first record of a path stays. */
export function appendNotes(notes: NoteRecord[], records: readonly NoteRecord[]): NoteRecord[] {
  const places = placesOf(notes)
  const unknown = new Map<string, NoteRecord>()
  for (const record of records) {
    if (placeOf(notes, record.path, places) < 0 && !unknown.has(record.path)) unknown.set(record.path, record)
  }
  const added = [...unknown.values()]
  added.forEach(({ path }, at) => places.set(path, notes.length + at))
  return added.length ? derive(notes, [...notes, ...added], { added }, places) : notes
}

/** Takes out a path with everything below it. */
export function removeNotes(notes: NoteRecord[], path: string): NoteRecord[] {
  const prefix = `${path}/`
  const left = notes.filter((note) => note.path !== path && !note.path.startsWith(prefix))
  return left.length === notes.length ? notes : derive(notes, left, { removed: path })
}

const SHOWN_WITHOUT = /(?!^)(?:\.excalidraw\.md|\.excalidraw|\.md|\.markdown)$/i

export function renameNotes(notes: NoteRecord[], from: string, to: string): NoteRecord[] {
  if (from === to) return notes
  const prefix = `${from}/`
  const replaced = new Set<number>()
  const next = notes.slice()
  let isTouched = false
  notes.forEach((note, at) => {
    if (note.path !== from && !note.path.startsWith(prefix)) return
    isTouched = true
    const path = to + note.path.slice(from.length)
    const name = fileNameOf(path)
    next[at] = { ...note, path, name: note.isDirectory ? name : name.replace(SHOWN_WITHOUT, '') }
    // The watcher may have reported the new file before the rename was known.
    const known = placeOf(notes, path)
    if (known >= 0 && known !== at) replaced.add(known)
  })
  if (!isTouched) return notes
  const left = replaced.size ? next.filter((note, at) => !replaced.has(at) || note !== notes[at]) : next
  return derive(notes, left, { renamed: { from, to } })
}

/** What a new listing says of a known note, with what only the window knew; the same object when nothing is new. */
function updateNote(known: NoteRecord, listed: NoteRecord): NoteRecord {
  const content = listed.content || known.content
  const quickCapture = listed.quick_capture ?? known.quick_capture
  const override = listed.lifecycle_override === undefined ? known.lifecycle_override : listed.lifecycle_override
  const isSame =
    +known.modified === +listed.modified &&
    known.content === content &&
    Boolean(known.quick_capture) === Boolean(quickCapture) &&
    (known.lifecycle_override ?? null) === (override ?? null)
  if (isSame) return known
  return { ...listed, name: known.name, content, quick_capture: quickCapture, lifecycle_override: override }
}

const isSameKind = (one: NoteRecord, other: NoteRecord) =>
  one.isDirectory === other.isDirectory && Boolean(one.protected) === Boolean(other.protected)

/**
 * The records of a new listing with what only the old ones knew: a listing of files has neither texts nor the user's
 * decisions about a note. Where nothing has changed, everything stays the same object, and no screen is drawn again.
 */
export function keepKnownFields(old: NoteRecord[], listed: NoteRecord[]): NoteRecord[] {
  if (!old.length) return listed
  const places = placesOf(old)
  const merged = listed.slice()
  const inOldOrder = old.slice()
  let isSameSet = old.length === listed.length
  let isSame = true
  listed.forEach((record, at) => {
    const place = placeOf(old, record.path, places)
    const known = old[place]
    if (!known || !isSameKind(known, record)) {
      isSameSet = false
      return
    }
    const next = updateNote(known, record)
    merged[at] = inOldOrder[place] = next
    if (next !== known) isSame = false
  })
  if (!isSameSet) return merged
  return isSame ? old : withSamePlaces(old, inOldOrder)
}
