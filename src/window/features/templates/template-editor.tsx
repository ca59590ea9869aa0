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

interface Unsaved {
  /** What the template held when it was opened: once that has changed, the text would undo it. */
  base?: string
  name: string
  content: string
}

/** What was written and not saved is there again the next time; a new template has no path. */
const unsaved = new Map<string | undefined, Unsaved>()

const EXAMPLE = '# {{title}}\n\nCreated: {{date}}\n\n## Notes'
const STARTER = '# {{title}}\n\nCreated: {{date}} {{time}}\n\n## Notes\n\n'

export function TemplateEditor({ template, onError, onSaved }: TemplateEditorProps) {
  const { path, content: base } = template ?? {}
  const [text, setText] = useState(() => {
    const kept = unsaved.get(path)
    return kept && kept.base === base ? kept : { base, name: template?.name ?? '', content: base ?? STARTER }
  })
  const { name, content } = text
  const [isSaving, setSaving] = useState(false)

  function write(changes: Partial<Unsaved>) {
    const next = { ...text, ...changes }
    setText(next)
    unsaved.set(path, next)
    onError(null)
  }

  async function save() {
    setSaving(true)
    onError(null)
    const result = await templatesApi.update(name.trim(), content, template)
    setSaving(false)
    if (!result.success) return onError(result.error || 'Failed to save template')
    unsaved.delete(path)
    onSaved()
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
          onChange={(typed) => write({ name: typed })}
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
          onChange={(typed) => write({ content: typed })}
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
