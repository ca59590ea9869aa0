import { openOverlay } from '#core/registry/overlays.ts'
import { Modal } from '#core/ui/index.ts'
import { CaptureForm, type RefusedCapture } from './capture-form.tsx'
import styles from './capture.module.css'

interface QuickCaptureProps {
  initialContent?: string
  captureSource?: string
  refused?: RefusedCapture
  onClose(): void
}

/** The capture dialog of the main window. */
export default function QuickCapture({ initialContent = '', captureSource, refused, onClose }: QuickCaptureProps) {
  return (
    // Escape belongs to the form.
    <Modal label="Quick capture" className={`capture-card ${styles.modal}`} blockEscape givesWay onClose={onClose}>
      <CaptureForm
        key={`${refused?.time} ${initialContent}`}
        initialContent={initialContent}
        captureSource={captureSource}
        refused={refused}
        onClose={onClose}
        onRefused={(again, text) =>
          openOverlay('quick-capture', { initialContent: initialContent && text, captureSource, refused: again })
        }
      />
    </Modal>
  )
}
