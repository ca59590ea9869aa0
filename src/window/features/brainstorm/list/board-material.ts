import { useEffect, useState } from 'react'
import { createBestFew } from '#core/lib/best-few.ts'
import { inTurns } from '#core/lib/in-turns.ts'
import type { NoteRecord } from '#core/note-files/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { isImagePath, isPdfPath } from '#editor/screen/file-kinds.ts'
import { isBoardPath, isDrawingPath, isMarkdownNotePath, stripLockedSuffix } from '#shared/paths/index.ts'

type Notes = readonly NoteRecord[]

/** What the vault has for boards; the newest first, except for the boards. */
export interface BoardMaterial {
  boards: Notes
  /** Notes that wait in the inbox. */
  captures: Notes
  recentNotes: Notes
  /** Pictures, PDFs and drawings. */
  files: Notes
}

const isInInbox = (note: NoteRecord) => note.quick_capture || note.lifecycle_override === 'inbox'
const isMedia = (path: string) => isImagePath(path) || isPdfPath(path) || isDrawingPath(path)

/** Incomplete if it is no longer wanted. */
async function findBoardMaterial(notes: Notes, isWanted: () => boolean): Promise<BoardMaterial> {
  const newest = (limit: number) => createBestFew<NoteRecord>(limit, (one, other) => +other.modified - +one.modified)
  const [captures, recentNotes, files] = [newest(8), newest(8), newest(10)]
  const boards: NoteRecord[] = []
  await inTurns(
    notes,
    (note) => {
      const { path, isDirectory } = note
      if (isDirectory) return
      if (isBoardPath(stripLockedSuffix(path))) return void boards.push(note)
      if (isInInbox(note)) captures.take(note)
      if (isMarkdownNotePath(path)) recentNotes.take(note)
      else if (isMedia(path)) files.take(note)
    },
    isWanted,
  )
  return { boards, captures: captures.entries, recentNotes: recentNotes.entries, files: files.entries }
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
