import { findAppBridge } from '../runtime/index.ts'
import { pathAfterMove } from '#shared/paths/index.ts'

/**
 * Keeps the path of a note up to date while something is being added to it, since the user may rename or move the note.
 */
export function followNote(path: string): { path: string; stop(): void } {
  const note = { path, stop: () => {} }
  const stop = findAppBridge()?.onFileRenamed?.(({ oldPath, newPath }) => {
    note.path = pathAfterMove(note.path, oldPath, newPath)
  })
  if (stop) note.stop = stop
  return note
}
