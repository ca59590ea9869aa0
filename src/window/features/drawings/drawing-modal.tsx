import { X } from 'lucide-react'
import { useEffect } from 'react'
import { canvasController } from '#core/drawings/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { fileViewFor } from '#core/registry/views.ts'
import { IconButton, Modal } from '#core/ui/index.ts'
import './drawing-modal.css'

interface DrawingModalProps {
  filePath: string
  onClose(): void
}

/** The last strokes are on their way to the file when the drawing closes. */
const UNTIL_WRITTEN_MS = 500

function Drawing({ path }: { path: string }) {
  const view = fileViewFor(path)
  return view && <view.View path={path} paneId="primary" isFocused showPanels={false} />
}

export default function DrawingModal({ filePath, onClose }: DrawingModalProps) {
  useEffect(() => canvasController.modalOpened(), [filePath])
  const close = () => {
    onClose()
    setTimeout(() => sendWindowEvent('excalidraw-modal-closed'), UNTIL_WRITTEN_MS)
  }
  return (
    <Modal label="Drawing" className="drawing-modal" onClose={close}>
      <Drawing path={filePath} />
      <IconButton icon={X} label="Close" keys="Esc" onClick={close} />
    </Modal>
  )
}
