import { X } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import { canvasController } from '#core/drawings/index.ts'
import { displayName } from '#core/note-files/note-titles.ts'
import { IconButton, Modal } from '#core/ui/index.ts'
import './drawing-modal.css'
import { ExcalidrawEditor } from './excalidraw-editor.tsx'

interface DrawingModalProps {
  filePath: string
  onClose(): void
}

/** Text fields, menus, dialogs, and any tool but the first: Escape belongs to these. */
const usesEscape = `.excalidraw :is(
  .excalidraw-textEditorContainer > textarea, .Modal, .dropdown-menu, .popover,
  [data-testid^='toolbar-']:checked:not([data-testid='toolbar-selection'])
)`

export default function DrawingModal({ filePath, onClose }: DrawingModalProps) {
  const close = useEffectEvent(onClose)
  useEffect(() => canvasController.modalOpened(), [filePath])
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      if (event.key === 'Escape' && !event.isComposing && !document.querySelector(usesEscape)) close()
    }
    // Handles the key before the whiteboard does, which would close its own parts.
    addEventListener('keydown', press, { capture: true })
    return () => removeEventListener('keydown', press, { capture: true })
  }, [])
  return (
    <Modal label="Drawing" className="drawing-modal" onClose={onClose} blockEscape>
      <header>
        <h2 className="cut">{displayName(filePath)}</h2>
        <IconButton icon={X} label="Close" keys="Esc" onClick={onClose} />
      </header>
      <ExcalidrawEditor filePath={filePath} />
    </Modal>
  )
}
