import { noteRecords } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import type { FileViewProps } from '#core/registry/views.ts'
import { appStore } from '#core/workspace/index.ts'
import BrainstormBoardEditor from './brainstorm-board-editor.tsx'

/** A board beside a button that renames the folder of its notes. */
export default function BoardAndFolder({ notes, ...props }: FileViewProps & { notes: string[] }) {
  if (!appStore.getState().notes.length)
    appStore.setState({ notes: notes.map((path) => noteRecords.fromPath(path, '')) })
  return (
    <>
      <button type="button" onClick={() => void notesController.rename('/vault/Old', 'New')}>
        Rename
      </button>
      <BrainstormBoardEditor {...props} />
    </>
  )
}
