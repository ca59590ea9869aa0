import { Modal } from '#core/ui/index.ts'
import { CaptureForm, defaultCaptureMode } from './capture-form.tsx'
import styles from './capture.module.css'

interface QuickCaptureProps {
  initialContent?: string
  captureSource?: string
  onClose(): void
}

/** The capture dialog of the main window. */
export default function QuickCapture({ initialContent = '', captureSource, onClose }: QuickCaptureProps) {
  return (
    // Escape belongs to the form.
    <Modal label="Quick capture" className={`capture-card ${styles.modal}`} blockEscape onClose={onClose}>
      <CaptureForm
        key={initialContent}
        initialContent={initialContent}
        // Text that is already there was sent to become a note.
        initialMode={initialContent ? 'new' : defaultCaptureMode()}
        captureSource={captureSource}
        onClose={onClose}
      />
    </Modal>
  )
}
