import { useEffect, useState } from 'react'
import { createBestFew } from '#core/lib/best-few.ts'
import { inTurns } from '#core/lib/in-turns.ts'
import type { NoteRecord } from '#core/note-files/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { isImagePath, isPdfPath } from '#editor/screen/file-kinds.ts'
import { isBoardPath, isDrawingPath, isMarkdownNotePath } from '#shared/paths/index.ts'

type Notes = readonly NoteRecord[]

export interface TrayFiles {
  inbox: Notes
  recent: Notes
  media: Notes
}

const isInInbox = (note: NoteRecord) => note.quick_capture === true || note.lifecycle_override === 'inbox'
const isMedia = ({ path }: NoteRecord) => isImagePath(path) || isPdfPath(path) || isDrawingPath(path)

/** The newest of each kind. Incomplete if they are no longer wanted. */
export async function findTrayFiles(notes: Notes, isWanted?: () => boolean): Promise<TrayFiles> {
  const newestFirst = (one: NoteRecord, other: NoteRecord) => +other.modified - +one.modified
  const [inbox, recent, media] = [8, 8, 10].map((limit) => ({
    limit,
    ...createBestFew<NoteRecord>(limit, newestFirst),
  }))
  const sections = [
    { list: inbox!, fits: isInInbox },
    { list: recent!, fits: ({ path }: NoteRecord) => isMarkdownNotePath(path) },
    { list: media!, fits: isMedia },
  ]
  function take(note: NoteRecord) {
    if (note.isDirectory) return
    for (const { list, fits } of sections) {
      // Most files are older than those found, so their names need no look.
      const isOld = list.entries.length === list.limit && +note.modified <= +list.entries.at(-1)!.modified
      if (!isOld && fits(note) && !isBoardPath(note.path)) list.take(note)
    }
  }
  await inTurns(notes, take, isWanted)
  return { inbox: inbox!.entries, recent: recent!.entries, media: media!.entries }
}

/** Null until they are known. */
export function useTrayFiles(): TrayFiles | null {
  const notes = appStore((state) => state.notes)
  const [files, setFiles] = useState<TrayFiles | null>(null)
  useEffect(() => {
    let isWanted = true
    void findTrayFiles(notes, () => isWanted).then((found) => isWanted && setFiles(found))
    return () => {
      isWanted = false
    }
  }, [notes])
  return files
}
