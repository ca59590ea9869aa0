import { useEffect } from 'react'
import { create } from 'zustand'
import { createBestFew } from '#core/lib/best-few.ts'
import { inTurns } from '#core/lib/in-turns.ts'
import type { NoteRecord } from '#core/note-files/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { DAY_MS, isNoteLikePath } from '#shared/paths/index.ts'

type Notes = readonly NoteRecord[]

/** When a note was changed; null when its file says a day that has yet to come, as some old files do. */
export function changeTimeOf({ modified }: NoteRecord, now = Date.now()): number | null {
  return +modified > now + DAY_MS ? null : +modified
}

/** The notes changed last, newest first. Incomplete if they are no longer wanted. */
export async function findRecentNotes(notes: Notes, limit: number, isWanted?: () => boolean): Promise<Notes> {
  const now = Date.now()
  const timeOf = (note: NoteRecord) => changeTimeOf(note, now) ?? -1
  const newest = createBestFew<NoteRecord>(limit, (one, other) => timeOf(other) - timeOf(one))
  const { entries } = newest
  function take(note: NoteRecord) {
    // Most notes are older than those found so far, so their paths needn't be checked.
    if (note.isDirectory || (entries.length === limit && timeOf(note) <= timeOf(entries.at(-1)!))) return
    if (isNoteLikePath(note.path) && !note.path.includes('/.yorv/')) newest.take(note)
  }
  await inTurns(notes, take, isWanted)
  return entries
}

/** Kept while other views are open, so that the dashboard reappears with its rows. */
const found = create<{ vaultPath: string | null; recent: Notes }>(() => ({ vaultPath: null, recent: [] }))

const isSameList = (one: Notes, other: Notes) =>
  one.length === other.length && one.every((note, at) => note === other[at])

/** Null until they are known. The same list until one of them changes. */
export function useRecentNotes(limit: number): Notes | null {
  const notes = appStore((state) => state.notes)
  const vaultPath = appStore((state) => state.vaultPath)
  useEffect(() => {
    let isWanted = true
    void findRecentNotes(notes, limit, () => isWanted).then((recent) => {
      const known = found.getState()
      if (isWanted && !(known.vaultPath === vaultPath && isSameList(known.recent, recent)))
        found.setState({ vaultPath, recent })
    })
    return () => {
      isWanted = false
    }
  }, [notes, vaultPath, limit])
  return found((state) => (state.vaultPath === vaultPath ? state.recent : null))
}
