import { fileNameOf } from '../models/note-paths.ts'
import type { NoteRecord } from '../services/note-records.ts'
import type { WorkspaceState } from './workspace-state.ts'

const SHOWN_WITHOUT = /(?!^)(?:\.excalidraw\.md|\.excalidraw|\.md|\.markdown)$/i

function renameRecords(notes: readonly NoteRecord[], move: (path: string) => string): NoteRecord[] {
  const renamed = new Set<string>()
  const moved = notes.map((record) => {
    const path = move(record.path)
    if (path === record.path) return record
    renamed.add(path)
    const name = fileNameOf(path)
    return { ...record, path, name: record.isDirectory ? name : name.replace(SHOWN_WITHOUT, '') }
  })
  // The watcher may have reported the new file before the rename was known.
  const seen = new Set<string>()
  return moved.filter((record, at) => {
    if (seen.has(record.path) || (record === notes[at] && renamed.has(record.path))) return false
    seen.add(record.path)
    return true
  })
}

/** Rewrites every path that the workspace remembers after a file or folder has moved. */
export function renamePaths(state: WorkspaceState, oldPath: string, newPath: string): Partial<WorkspaceState> {
  const prefix = `${oldPath}/`
  const move = (path: string) =>
    path === oldPath || path.startsWith(prefix) ? newPath + path.slice(oldPath.length) : path
  const moveAll = (paths: string[]) => (paths.some((path) => move(path) !== path) ? [...new Set(paths.map(move))] : paths)
  const isTouched = state.tabs.some(({ history, path }) => [...history, path ?? ''].some((one) => move(one) !== one))
  return {
    notes: renameRecords(state.notes, move),
    tabs: isTouched
      ? state.tabs.map((tab) => ({ ...tab, path: tab.path && move(tab.path), history: tab.history.map(move) }))
      : state.tabs,
    bookmarks: moveAll(state.bookmarks),
    tagNotePaths: moveAll(state.tagNotePaths),
    unlockedProtectedRoots: moveAll(state.unlockedProtectedRoots),
    activeKanbanBoardPath: state.activeKanbanBoardPath && move(state.activeKanbanBoardPath),
  }
}
