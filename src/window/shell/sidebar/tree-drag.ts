import type { DragEvent } from 'react'
import { shellController } from '#core/platform/index.ts'
import { droppedFilePath, fileImportController, folderOfPath, isFileDrag } from '#core/notes/index.ts'
import { appStore, FILE_DRAG_TYPE, type FileDrag } from '#core/workspace/index.ts'
import { isAtOrBelow } from '#shared/paths/index.ts'
import { sidebarStore } from './sidebar-store.ts'
import { moveEntries } from './tree-actions.ts'

type Entry = Pick<FileDrag, 'path' | 'isDirectory'>

const vault = () => appStore.getState().vaultPath
const showTarget = (dropFolder: string | null, isFileDragged = false) => {
  const { dropFolder: shown, isFileDrag: wasFileDrag } = sidebarStore.getState()
  if (shown !== dropFolder || wasFileDrag !== isFileDragged)
    sidebarStore.setState({ dropFolder, isFileDrag: isFileDragged })
}

/** Where the entry may go: not into itself, and not to where it is. */
const canMove = ({ path }: Entry, folder: string) => !isAtOrBelow(folder, path) && folderOfPath(path) !== folder

/** Files from outside go beside a note; entries of the tree only into folders. */
const folderOf = ({ path, isDirectory }: Entry) =>
  isDirectory ? path : sidebarStore.getState().dragged ? null : folderOfPath(path)

function endDrag(): void {
  sidebarStore.setState({ dragged: null, dropFolder: null, isFileDrag: false })
  // Panes and tabs still read it while they take the drop.
  setTimeout(() => appStore.getState().setDraggingNote(null))
}

/** The row may have been scrolled away, and then it gets no event when its drag ends. */
function endWithPointer(): void {
  const stop = new AbortController()
  const end = (event: PointerEvent) => {
    if (event.buttons) return
    stop.abort()
    if (sidebarStore.getState().dragged) endDrag()
  }
  addEventListener('pointermove', end, { signal: stop.signal })
  addEventListener('dragend', () => stop.abort(), { signal: stop.signal })
}

/** One after another, so that each finds the names that the others took. */
async function importFiles(files: readonly File[], folder: string): Promise<void> {
  for (const file of files) {
    const path = droppedFilePath(file)
    if (path) await fileImportController.create(path, folder)
  }
}

function take({ dataTransfer }: DragEvent, folder: string | null): void {
  const { dragged } = sidebarStore.getState()
  endDrag()
  if (!folder) return
  // A note on its way to another program carries a file, too, and is none to be imported.
  if (dragged) {
    if (canMove(dragged, folder)) void moveEntries([dragged.path], folder)
  } else if (!dataTransfer.types.includes(FILE_DRAG_TYPE) && dataTransfer.files.length) {
    void importFiles([...dataTransfer.files], folder)
  }
}

/** The same over a row and over the free space below: `folder` takes the drop. */
function follow(event: DragEvent, folder: string | null): void {
  const { dragged } = sidebarStore.getState()
  const isFromOutside = !dragged && isFileDrag(event.dataTransfer)
  if (!dragged && !isFromOutside) return
  event.preventDefault()
  event.stopPropagation()
  const target = folder && (isFromOutside || canMove(dragged!, folder)) ? folder : null
  event.dataTransfer.dropEffect = !target ? 'none' : isFromOutside ? 'copy' : 'move'
  showTarget(target, isFromOutside)
}

/** Entries of the tree are dragged between folders, to the panes and tabs, and out to other programs; files come in. */
export const treeDrag = {
  start(event: DragEvent, entry: FileDrag): void {
    event.dataTransfer.setData('text/plain', entry.path)
    event.dataTransfer.setData(FILE_DRAG_TYPE, JSON.stringify(entry))
    event.dataTransfer.effectAllowed = 'copyMove'
    sidebarStore.setState({ dragged: entry, dropFolder: null, isFileDrag: false })
    appStore.getState().setDraggingNote(entry)
    endWithPointer()
    shellController.startNativeDrag(entry.path)
  },
  end: endDrag,
  overRow: (event: DragEvent, entry: Entry): void => follow(event, folderOf(entry)),
  dropOnRow(event: DragEvent, entry: Entry): void {
    event.preventDefault()
    event.stopPropagation()
    take(event, folderOf(entry))
  },
  overTree: (event: DragEvent): void => follow(event, vault()),
  dropOnTree(event: DragEvent): void {
    event.preventDefault()
    take(event, vault())
  },
  leave(event: DragEvent): void {
    const next = event.relatedTarget
    if (!(next instanceof Node) || !event.currentTarget.contains(next)) showTarget(null)
  },
}
