import { findAppBridge } from '../runtime/index.ts'
import { pathAfterMove } from '#shared/paths/index.ts'

/** The path of a note that may be renamed or moved while something is on its way to it. */
export function followNote(path: string): { path: string; stop(): void } {
  const note = { path, stop: () => {} }
  const stop = findAppBridge()?.onFileRenamed?.(({ oldPath, newPath }) => {
    note.path = pathAfterMove(note.path, oldPath, newPath)
  })
  if (stop) note.stop = stop
  return note
}
