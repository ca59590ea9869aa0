import { useActivePath } from '#core/workspace/index.ts'
import { Ellipsis, Menu, Share, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { notesController } from '#core/notes/index.ts'
import { hapticLight, hapticMedium } from '#core/platform/index.ts'
import { Button, IconButton } from '#core/ui/index.ts'
import { noteBaseName, pathBaseName } from '#shared/paths/index.ts'

interface MobileEditorTopBarProps {
  onOpenDrawer(): void
  onOpenOverflow(): void
  hidden: boolean
  editorVisible: boolean
}

async function deleteNote(path: string) {
  if (!(await notesController.delete(path, { closeTabs: true, refresh: true }))) return
  notesController.mobileTopbarDeleted()
  notesController.mobileDeleted('editor_topbar')
}

function shareNote(path: string) {
  void hapticLight()
  notesController.mobileTopbarShared()
  notesController.mobileShared('editor_topbar')
  void notesController.share(path, pathBaseName(path) || 'Note')
}

function DeleteQuestion({ path, onClose }: { path: string; onClose(): void }) {
  const name = noteBaseName(path)
  const remove = () => {
    onClose()
    void deleteNote(path)
  }
  return (
    <div className="phone-question" onClick={(event) => event.target === event.currentTarget && onClose()}>
      <div role="alertdialog" aria-modal aria-label="Delete note?">
        <h2>Delete note?</h2>
        <p>{name ? `"${name}"` : 'This note'} will be moved to trash.</p>
        <footer>
          <Button kind="plain" onClick={onClose}>
            Cancel
          </Button>
          <Button kind="danger" onClick={remove}>
            Delete
          </Button>
        </footer>
      </div>
    </div>
  )
}

/** Floats over the page, which can still be touched between the buttons. */
export function MobileEditorTopBar({ onOpenDrawer, onOpenOverflow, hidden, editorVisible }: MobileEditorTopBarProps) {
  const path = useActivePath()
  const [asked, setAsked] = useState<string | null>(null)
  const tapped = (run: () => void) => () => {
    void hapticLight()
    run()
  }
  const ask = () => {
    void hapticMedium()
    setAsked(path)
  }
  return (
    <>
      <div className="phone-top-bar" inert={hidden}>
        <IconButton icon={Menu} label="Open drawer" onClick={tapped(onOpenDrawer)} />
        {editorVisible && path && (
          <>
            <IconButton icon={Trash2} label="Delete note" onClick={ask} />
            <IconButton icon={Share} label="Share note" onClick={() => shareNote(path)} />
          </>
        )}
        <IconButton icon={Ellipsis} label="More options" onClick={tapped(onOpenOverflow)} />
      </div>
      {asked && <DeleteQuestion path={asked} onClose={() => setAsked(null)} />}
    </>
  )
}
