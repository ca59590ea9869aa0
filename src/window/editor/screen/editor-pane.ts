import { ChangeSet } from '@codemirror/state'
import { useState, type DragEvent } from 'react'
import { droppedFilePath, notesController } from '#core/notes/index.ts'
import { imageServiceInstance } from '#core/platform/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { appStore, FILE_DRAG_TYPE, findNote, readDroppedNotePath } from '#core/workspace/index.ts'
import { withoutNoteSuffix } from '#shared/paths/index.ts'
import { changeBetween } from '#shared/notes/index.ts'
import { droppableFiles, droppedFileMarkdown, isImageDrag, isMediaDrag } from './dropped-files.ts'
import type { MarkdownEditor } from './markdown-editor.ts'

/** Marks the places that take a drop. */
export const DROP_ZONE = 'data-editor-drop-zone'

export type DropKind = 'image' | 'media' | 'note'

interface DroppedNote {
  path: string
  name: string
}

/** The note that is dragged from the tree or named by the drag's data; folders and unknown files are none. */
function draggedNote(data?: DataTransfer): DroppedNote | null {
  const { draggingNote, notes } = appStore.getState()
  const dragged = draggingNote
    ? !draggingNote.isDirectory && draggingNote.path
    : data && readDroppedNotePath(data, notes, 'editorDragDrop')
  const record = dragged ? findNote(notes, dragged) : undefined
  return record && !record.isDirectory ? record : null
}

function kindOf(data: DataTransfer): DropKind | null {
  if (isImageDrag(data)) return 'image'
  if (isMediaDrag(data)) return 'media'
  return draggedNote(data) ? 'note' : null
}

/** The main process copies a file of the machine itself: a film would not fit through. */
async function saveFile(file: File, notePath: string | undefined) {
  const path = droppedFilePath(file)
  if (path) return findAppBridge()?.saveImageFile?.(path, notePath)
  return imageServiceInstance.save(new Uint8Array(await file.arrayBuffer()), file.name, notePath)
}

async function insertFiles(editor: MarkdownEditor, files: File[], at: number) {
  const { view, path, text: before } = editor
  let insert = ''
  for (const file of files) {
    try {
      const saved = await saveFile(file, path ?? undefined)
      if (!saved?.success) throw new Error(saved?.error ?? 'Image save unavailable')
      insert += droppedFileMarkdown(file, saved.relativePath)
    } catch (error) {
      console.error('[EditorPane] Error saving dropped attachment:', error)
    }
  }
  // The user may have gone on to another note, or typed before the place of the drop.
  if (!insert || editor.path !== path) return
  const typed = ChangeSet.of(changeBetween(before, editor.text), before.length)
  const from = typed.mapPos(at, 1)
  const { main } = view.state.selection
  // Right before a picture the cursor would show its source.
  const selection = main.empty && main.head === from ? { anchor: from + insert.length } : undefined
  view.dispatch({ changes: { from, insert }, selection, userEvent: 'input.drop' })
}

function insertLink({ view }: MarkdownEditor, { name }: DroppedNote, at: number) {
  const insert = `[[${withoutNoteSuffix(name)}]]`
  view.dispatch({ changes: { from: at, insert }, selection: { anchor: at + insert.length }, userEvent: 'input.drop' })
  view.focus()
}

// Documents that are shown in the note would keep a drag, and what is dropped, to themselves.
addEventListener('dragenter', () => document.body.setAttribute('data-dragging', ''), true)
for (const type of ['dragleave', 'drop', 'dragend'] as const) {
  const end = (event: globalThis.DragEvent) => {
    if (type !== 'dragleave' || !event.relatedTarget) document.body.removeAttribute('data-dragging')
  }
  addEventListener(type, end, true)
}

/** Turns what is dropped on the editor into Markdown. */
export function useDropZone(editor: MarkdownEditor | null) {
  const [over, setOver] = useState<DropKind | null>(null)

  function hover(event: DragEvent) {
    const { dataTransfer } = event
    const kind = kindOf(dataTransfer)
    setOver(kind)
    // A piece of text is moved by the editor itself.
    if (!kind && !dataTransfer.types.some((type) => type === 'Files' || type === FILE_DRAG_TYPE)) return
    event.preventDefault()
    dataTransfer.dropEffect = kind ? 'copy' : 'none'
  }

  async function drop(event: DragEvent) {
    // A selection that is dragged within the text stays the editor's.
    if (!kindOf(event.dataTransfer) && !event.dataTransfer.types.includes('Files')) return
    event.preventDefault()
    event.stopPropagation()
    setOver(null)
    const files = droppableFiles(event.dataTransfer.files)
    const note = draggedNote(event.dataTransfer)
    appStore.getState().setDraggingNote(null)
    if (!editor?.path) {
      if (note && !files.length) notesController.open(note.path, true, 'tab')
      return
    }
    if (editor.view.state.readOnly) return
    // Below the last line counts as its end.
    const at = editor.view.posAtCoords({ x: event.clientX, y: event.clientY }, false)
    if (files.length) await insertFiles(editor, files, at)
    else if (note) insertLink(editor, note, at)
  }

  return {
    over,
    handlers: {
      [DROP_ZONE]: '',
      onDragEnter: hover,
      onDragOver: hover,
      onDragLeave(event: DragEvent) {
        const { currentTarget, relatedTarget } = event
        if (!(relatedTarget instanceof Node) || !currentTarget.contains(relatedTarget)) setOver(null)
      },
      onDropCapture: (event: DragEvent) => void drop(event),
    },
  }
}
