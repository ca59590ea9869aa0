import { useEffect, useState } from 'react'
import { createBestFew } from '#core/lib/best-few.ts'
import { inTurns } from '#core/lib/in-turns.ts'
import type { NoteRecord } from '#core/note-files/index.ts'
import { appStore } from '#core/workspace/index.ts'
import {
  isBoardPath,
  isDrawingPath,
  isImagePath,
  isMarkdownNotePath,
  isPdfPath,
  stripLockedSuffix,
} from '#shared/paths/index.ts'

type Notes = readonly NoteRecord[]

/** What the vault has for boards. The newest come first, except for the boards themselves. */
export interface BoardMaterial {
  boards: Notes
  /** Notes that wait in the inbox. */
  captures: Notes
  recentNotes: Notes
  /** Pictures, PDFs and drawings. */
  files: Notes
}

const isBoard = ({ path }: NoteRecord) => isBoardPath(stripLockedSuffix(path))
const newestFirst = (one: NoteRecord, other: NoteRecord) => +other.modified - +one.modified

const sections: { name: keyof BoardMaterial; limit: number; fits(note: NoteRecord): boolean }[] = [
  { name: 'captures', limit: 8, fits: (note) => note.quick_capture === true || note.lifecycle_override === 'inbox' },
  { name: 'recentNotes', limit: 8, fits: ({ path }) => isMarkdownNotePath(path) },
  { name: 'files', limit: 10, fits: ({ path }) => isImagePath(path) || isPdfPath(path) || isDrawingPath(path) },
]

/** Incomplete if it is no longer wanted. */
export async function findBoardMaterial(notes: Notes, isWanted = () => true): Promise<BoardMaterial> {
  const boards: NoteRecord[] = []
  const found: BoardMaterial = { boards, captures: [], recentNotes: [], files: [] }
  const lists = sections.map((section) => ({
    ...section,
    newest: createBestFew<NoteRecord>(section.limit, newestFirst),
  }))
  for (const { name, newest } of lists) found[name] = newest.entries
  const take = (note: NoteRecord) => {
    if (note.isDirectory) return
    if (isBoard(note)) return void boards.push(note)
    for (const { limit, fits, newest } of lists) {
      // Most notes are older than those found so far, so their paths needn't be checked.
      const { entries } = newest
      if ((entries.length < limit || +note.modified > +entries.at(-1)!.modified) && fits(note)) newest.take(note)
    }
  }
  await inTurns(notes, take, isWanted)
  return found
}

/** Follows the vault; null until it is known. */
export function useBoardMaterial(): BoardMaterial | null {
  const notes = appStore((state) => state.notes)
  const [material, setMaterial] = useState<BoardMaterial | null>(null)
  useEffect(() => {
    let isWanted = true
    void findBoardMaterial(notes, () => isWanted).then((found) => isWanted && setMaterial(found))
    return () => {
      isWanted = false
    }
  }, [notes])
  return material
}
