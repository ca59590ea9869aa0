import { X } from 'lucide-react'
import { IconButton, Modal } from '#core/ui/index.ts'
import { CollectionTemplatePicker } from './collection-template-picker.tsx'
import styles from './settings.module.css'

interface NewCollectionDialogProps {
  takenNames: readonly string[]
  onClose(): void
  onCreated(): void
}

export function NewCollectionDialog({ takenNames, onClose, onCreated }: NewCollectionDialogProps) {
  return (
    <Modal className={`dialog ${styles.create}`} label="New collection" onClose={onClose}>
      <header>
        <h2>New collection</h2>
        <IconButton icon={X} label="Close" onClick={onClose} />
      </header>
      <div className="body">
        <p>Each entry is a note with its own page for reviews and summaries. Pick a starting point:</p>
        <CollectionTemplatePicker
          takenNames={takenNames}
          onCreated={() => {
            onCreated()
            onClose()
          }}
        />
      </div>
    </Modal>
  )
}
