import { Modal } from '#core/ui/index.ts'
import { CaptureForm } from './capture-form.tsx'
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
        captureSource={captureSource}
        onClose={onClose}
      />
    </Modal>
  )
}
