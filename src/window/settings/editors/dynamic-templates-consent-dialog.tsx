import { TriangleAlert } from 'lucide-react'
import { Button, Icon, Modal } from '#core/ui/index.ts'
import './dynamic-templates-consent-dialog.css'

const powers = [
  'Show modal prompts and suggesters that capture what you type.',
  'Read the contents of your clipboard.',
  'Set or delete frontmatter on the note being created.',
  'Rename or move notes, and create new notes from other templates.',
  'Execute arbitrary JavaScript inside an isolated sandbox.',
]

interface DynamicTemplatesConsentDialogProps {
  isOpen: boolean
  onConfirm(): void
  onCancel(): void
}

/** Stands before templates may run code. */
export const DynamicTemplatesConsentDialog = ({ isOpen, onConfirm, onCancel }: DynamicTemplatesConsentDialogProps) =>
  isOpen && (
    <Modal priority="priority" className="settings-consent" label="Enable Dynamic Templates?" onClose={onCancel}>
      <header>
        <Icon of={TriangleAlert} />
        <div>
          <h2>Enable Dynamic Templates?</h2>
          <p>This is a powerful feature. Read what it can do before turning it on.</p>
        </div>
      </header>
      <p>Dynamic templates run JavaScript embedded in template files. With this enabled, a template can:</p>
      <ul>
        {powers.map((power) => (
          <li key={power}>{power}</li>
        ))}
      </ul>
      <p>
        A template you imported from Reddit, Discord, or a friend can damage your vault if you do not review it first.
      </p>
      <p>Only enable this if you trust every template in your vault.</p>
      <footer>
        <Button kind="plain" data-first onClick={onCancel}>
          Cancel
        </Button>
        <Button className="accent" onClick={onConfirm}>
          Enable
        </Button>
      </footer>
    </Modal>
  )
