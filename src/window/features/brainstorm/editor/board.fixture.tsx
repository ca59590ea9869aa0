import { useState } from 'react'
import { noteRecords } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import type { FileViewProps } from '#core/registry/views.ts'
import { appStore } from '#core/workspace/index.ts'
import BrainstormBoardEditor from './brainstorm-board-editor.tsx'

/** A board and what else the user does with its vault. */
export default function BoardInVault({ notes, ...props }: FileViewProps & { notes: string[] }) {
  const [isShown, setShown] = useState(true)
  const { path } = props
  const { notes: listed, lockProtectedRoot, unlockProtectedRoot } = appStore.getState()
  if (!listed.length) {
    appStore.setState({ notes: [path, ...notes].map((one) => noteRecords.fromPath(one, '')) })
    unlockProtectedRoot(path)
  }
  const acts = {
    Rename: () => void notesController.rename('/vault/Old', 'New'),
    Tab: () => setShown(!isShown),
    Lock: () => void lockProtectedRoot(path),
    Password: () => unlockProtectedRoot(path),
  }
  return (
    <>
      <nav>
        {Object.entries(acts).map(([name, act]) => (
          <button key={name} type="button" onClick={act}>
            {name}
          </button>
        ))}
      </nav>
      {isShown && <BrainstormBoardEditor {...props} />}
    </>
  )
}
