import { isBelow, pathBaseName, pathDirName } from '#shared/paths/index.ts'
import type { NoteRecord } from '../note-files/note-records.ts'
import { TextMap } from '../lib/text-map.ts'

/** How a list came from the one before, for callers that keep something made of the whole list. */
export type NoteListChange =
  | { added: readonly NoteRecord[] }
  | { removed: readonly string[] }
  | { renamed: { from: string; to: string } }

/** Where each path stood when it was noted. Entries before it may have gone since: `gone` of them at most. */
interface Places {
  byPath: TextMap<number>
  gone: number
}

/** Beyond this, looking for an entry costs more than noting all places anew. */
const MOST_GONE = 500

/** Lists with the same entries in the same order share one. Numbers tell them apart: a reference would keep every old list. */
interface Layout {
  id: number
  places?: Places
  since?: { id: number; change: NoteListChange }
}

let lastId = 0
const layouts = new WeakMap<readonly NoteRecord[], Layout>()

function layoutOf(notes: readonly NoteRecord[]): Layout {
  let layout = layouts.get(notes)
  if (!layout) layouts.set(notes, (layout = { id: ++lastId }))
  return layout
}

function placesOf(notes: readonly NoteRecord[]): Places {
  const layout = layoutOf(notes)
  if (!layout.places) {
    layout.places = { byPath: new TextMap(), gone: 0 }
    for (let at = notes.length - 1; at >= 0; at--) layout.places.byPath.set(notes[at]!.path, at)
  }
  return layout.places
}

/** -1 when the list has no such path. */
function placeOf(notes: readonly NoteRecord[], path: string, { byPath, gone } = placesOf(notes)): number {
  const noted = byPath.get(path) ?? -1
  for (let at = Math.min(noted, notes.length - 1); at >= 0 && at >= noted - gone; at--)
    if (notes[at]!.path === path) return at
  return -1
}

export const findNote = (notes: readonly NoteRecord[], path: string): NoteRecord | undefined =>
  notes[placeOf(notes, path)]

/** Marks a list as the other one with only the fields of some records changed. */
export function withSamePlaces<List extends readonly NoteRecord[]>(old: readonly NoteRecord[], next: List): List {
  layouts.set(next, layoutOf(old))
  return next
}

/** Null when both have the same entries, undefined when the changes are unknown. */
export function changeBetween(
  before: readonly NoteRecord[],
  after: readonly NoteRecord[],
): NoteListChange | null | undefined {
  const [old, { id, since }] = [layoutOf(before), layoutOf(after)]
  if (old.id === id) return null
  return since?.id === old.id ? since.change : undefined
}

/** The new list takes over the places, with those of its `fresh` entries added. The old one is seldom asked again. */
function derive(
  old: readonly NoteRecord[],
  next: NoteRecord[],
  change: NoteListChange,
  fresh: readonly number[] = [],
): NoteRecord[] {
  const before = layoutOf(old)
  let { places } = before
  before.places = undefined
  if (places) {
    places.gone += Math.max(0, old.length - next.length)
    for (const at of fresh) places.byPath.set(next[at]!.path, at)
    if (places.gone > MOST_GONE) places = undefined
  }
  layouts.set(next, { id: ++lastId, places, since: { id: before.id, change } })
  return next
}

/** Saves come every second, so a change of one note must not cost a walk through all. */
export function changeNote(
  notes: NoteRecord[],
  path: string,
  changes: Partial<Omit<NoteRecord, 'path' | 'name'>>,
): NoteRecord[] {
  const at = placeOf(notes, path)
  return at < 0 ? notes : withSamePlaces(notes, notes.with(at, { ...notes[at]!, ...changes }))
}

/** Adds what is new; the first record of a path stays. */
export function appendNotes(notes: NoteRecord[], records: readonly NoteRecord[]): NoteRecord[] {
  const places = placesOf(notes)
  const seen = new TextMap<true>()
  const added: NoteRecord[] = []
  for (const record of records) {
    if (placeOf(notes, record.path, places) >= 0 || seen.get(record.path)) continue
    seen.set(record.path, true)
    added.push(record)
  }
  return added.length
    ? derive(
        notes,
        notes.concat(added),
        { added },
        added.map((_, at) => notes.length + at),
      )
    : notes
}

/** The places of a path and of everything below it. Only a folder needs a walk through all. */
function placesFrom(notes: readonly NoteRecord[], path: string): number[] {
  const own = placeOf(notes, path)
  if (notes[own]?.isDirectory === false) return [own]
  const found: number[] = []
  notes.forEach((note, at) => {
    if (at === own || isBelow(note.path, path)) found.push(at)
  })
  return found
}

function without(notes: NoteRecord[], places: readonly number[]): NoteRecord[] {
  if (places.length === 1) return notes.toSpliced(places[0]!, 1)
  const gone = new Set(places)
  return gone.size ? notes.filter((_, at) => !gone.has(at)) : notes
}

/** Takes out paths with everything below them, in one walk through all notes at most. */
export function removeNotes(notes: NoteRecord[], paths: readonly string[]): NoteRecord[] {
  const places = new Set<number>()
  const folders = new Set<string>()
  for (const path of paths) {
    const own = placeOf(notes, path)
    if (own >= 0) places.add(own)
    if (notes[own]?.isDirectory !== false) folders.add(path)
  }
  if (folders.size) {
    const shortest = Math.min(...Array.from(folders, ({ length }) => length))
    const isGone = (folder: string): boolean =>
      folder.length >= shortest && (folders.has(folder) || isGone(pathDirName(folder)))
    notes.forEach(({ path }, at) => isGone(pathDirName(path)) && places.add(at))
  }
  const left = without(notes, [...places])
  return left === notes ? notes : derive(notes, left, { removed: paths })
}

const SHOWN_WITHOUT = /(?!^)(?:\.excalidraw\.md|\.excalidraw|\.md|\.markdown)$/i

export function renameNotes(notes: NoteRecord[], from: string, to: string): NoteRecord[] {
  const moved = from === to ? [] : placesFrom(notes, from)
  if (!moved.length) return notes
  const replaced: number[] = []
  const next = notes.slice()
  for (const at of moved) {
    const note = notes[at]!
    const path = to + note.path.slice(from.length)
    const name = pathBaseName(path)
    next[at] = { ...note, path, name: note.isDirectory ? name : name.replace(SHOWN_WITHOUT, '') }
    // The watcher may have reported the new file before the rename was known.
    const known = placeOf(notes, path)
    if (known >= 0) replaced.push(known)
  }
  const gone = replaced.filter((at) => next[at] === notes[at]).sort((one, other) => one - other)
  let before = 0
  const fresh = moved.map((at) => {
    while (before < gone.length && gone[before]! < at) before++
    return at - before
  })
  return derive(notes, without(next, gone), { renamed: { from, to } }, fresh)
}

/** What a new listing says of a known note, with what only the window knew; the same object when nothing is new. */
function updateNote(known: NoteRecord, listed: NoteRecord): NoteRecord {
  const content = listed.content || known.content
  const quickCapture = listed.quick_capture ?? known.quick_capture
  const override = listed.lifecycle_override === undefined ? known.lifecycle_override : listed.lifecycle_override
  const activated = listed.activated ?? known.activated
  const isSame =
    +known.modified === +listed.modified &&
    known.content === content &&
    Boolean(known.quick_capture) === Boolean(quickCapture) &&
    (known.lifecycle_override ?? null) === (override ?? null) &&
    (known.activated ?? null) === (activated ?? null)
  if (isSame) return known
  return { ...listed, name: known.name, content, quick_capture: quickCapture, lifecycle_override: override, activated }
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
