import { useState } from 'react'
import { nextAnswerName, useUnsavedText } from '#core/notes/unsaved-fields.ts'
import { Button, Modal, TextArea, TextField } from '#core/ui/index.ts'
import { submitOnEnter } from './submit-on-enter.ts'

interface TemplatePromptModalProps {
  text: string
  defaultValue?: string
  multiline: boolean
  onSubmit(value: string): void
  onCancel(): void
}

export function TemplatePromptModal({ text, defaultValue, multiline, onSubmit, onCancel }: TemplatePromptModalProps) {
  const heading = text || 'Enter a value'
  const [name] = useState(() => nextAnswerName(heading))
  const [typed, setTyped] = useUnsavedText(name)
  const value = typed?.text ?? defaultValue ?? ''
  const onChange = (answer: string) => setTyped({ text: answer, read: '' })
  const field = { label: heading, value, onChange, 'data-first': true }
  return (
    <Modal priority="priority" label={heading} className="dialog" onClose={onCancel}>
      <form
        onSubmit={(event) => {
          event.preventDefault()
          onSubmit(value)
        }}
        onKeyDown={submitOnEnter}
      >
        <header>
          <h2>{heading}</h2>
        </header>
        <div className="body">
          {multiline ? (
            <TextArea rows={6} style={{ fontFamily: 'var(--font-code)' }} {...field} />
          ) : (
            <TextField {...field} />
          )}
        </div>
        <footer>
          <Button kind="plain" onClick={onCancel}>
            Cancel
          </Button>
          <Button kind="main" type="submit">
            OK
          </Button>
        </footer>
      </form>
    </Modal>
  )
}
