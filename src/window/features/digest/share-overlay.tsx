import { Download } from 'lucide-react'
import { useRef, type ReactNode } from 'react'
import { Button, Modal, savePicture } from '#core/ui/index.ts'
import { uiController } from '#core/workspace/index.ts'
import styles from './share-card.module.css'

interface ShareOverlayProps {
  fileName: string
  /** Behind the rounded corners of the picture. */
  background: string
  /** For the log if the picture could not be saved. */
  owner: string
  onSaved?(): void
  onClose(): void
  /** The card. */
  children: ReactNode
}

/** Shows the card above the window, and saves it as a picture. */
export function ShareOverlay({ fileName, background, owner, onSaved, onClose, children }: ShareOverlayProps) {
  const frame = useRef<HTMLDivElement>(null)
  async function download() {
    const card = frame.current?.firstElementChild
    if (!(card instanceof HTMLElement)) return
    try {
      await savePicture(card, fileName, background)
      uiController.showToast(`Downloading ${fileName}`, 'success')
      onSaved?.()
    } catch (error) {
      console.warn(`[${owner}] export failed`, error)
      uiController.showToast('The picture could not be saved', 'error')
    }
  }
  return (
    <Modal label="Share" className={styles.overlay} blockOutsideClick onClose={onClose}>
      <div ref={frame}>{children}</div>
      <footer>
        <Button kind="main" icon={Download} data-first onClick={() => void download()}>
          Download as PNG
        </Button>
        <Button onClick={onClose}>Close</Button>
      </footer>
    </Modal>
  )
}
