import { findNote } from './note-list.ts'
import type { PaneId } from './tab-list.ts'
import type { WorkspaceState } from './workspace-state.ts'

const TAB_DRAG_TYPE = 'application/x-yorv-tab'
export const FILE_DRAG_TYPE = 'application/x-yorv-file'
export const TASK_DRAG_TYPE = 'application/x-yorv-task'

export interface TabDrag {
  tabId: string
  pane: PaneId
}

export interface FileDrag {
  path: string
  isDirectory: boolean
  name: string
}

export function setTabDragData(data: DataTransfer, drag: TabDrag): void {
  data.setData(TAB_DRAG_TYPE, JSON.stringify(drag))
  data.setData('text/plain', drag.tabId)
  data.effectAllowed = 'move'
}

/** The note that was dropped to be opened; null for folders and for whatever the vault doesn't hold. */
export function readDroppedNotePath(
  data: Pick<DataTransfer, 'getData'>,
  notes: WorkspaceState['notes'],
  component: string,
): string | null {
  let path = ''
  const file = data.getData(FILE_DRAG_TYPE)
  if (file) {
    try {
      const drag = JSON.parse(file) as Partial<FileDrag> | null
      if (drag?.isDirectory) return null
      path = String(drag?.path ?? '')
    } catch (error) {
      console.warn(`[${component}] failed to parse drag-drop file data`, error)
      return null
    }
  }
  path ||= data.getData('text/plain')
  const note = findNote(notes, path)
  return note && !note.isDirectory ? note.path : null
}
