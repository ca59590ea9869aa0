import { useState } from 'react'
import { Button, Spinner, TextArea, TextField } from '#core/ui/index.ts'
import type { NoteTemplate } from './template-file-service.ts'
import { templatesApi } from './templates-api.ts'
import styles from './templates.module.css'

interface TemplateEditorProps {
  /** None for a new one. */
  template?: NoteTemplate
  onError(error: string | null): void
  onSaved(): void
}

const EXAMPLE = '# {{title}}\n\nCreated: {{date}}\n\n## Notes'
const STARTER = '# {{title}}\n\nCreated: {{date}} {{time}}\n\n## Notes\n\n'

export function TemplateEditor({ template, onError, onSaved }: TemplateEditorProps) {
  const [name, setName] = useState(template?.name ?? '')
  const [content, setContent] = useState(template?.content ?? STARTER)
  const [isSaving, setSaving] = useState(false)

  async function save() {
    setSaving(true)
    onError(null)
    const result = await templatesApi.update(name.trim(), content, template)
    setSaving(false)
    if (result.success) onSaved()
    else onError(result.error || 'Failed to save template')
  }

  return (
    <div className={styles.form}>
      <div className={styles.labelled}>
        <span aria-hidden>Template Name</span>
        <TextField
          autoFocus
          label="Template Name"
          placeholder="e.g. Meeting Notes, Project Brief..."
          value={name}
          onChange={setName}
        />
      </div>
      <div className={styles.labelled}>
        <span aria-hidden>Template Content</span>
        <span className="hint">
          Variables: <code>{'{{title}}'}</code> <code>{'{{date}}'}</code> <code>{'{{time}}'}</code>
        </span>
        <TextArea
          label="Template Content"
          className={styles.content}
          rows={14}
          spellCheck={false}
          placeholder={EXAMPLE}
          value={content}
          onChange={setContent}
        />
      </div>
      <footer>
        Esc Back
        <Button kind="main" disabled={!name.trim() || isSaving} aria-label="Save Template" onClick={() => void save()}>
          {isSaving ? <Spinner /> : 'Save Template'}
        </Button>
      </footer>
    </div>
  )
}
