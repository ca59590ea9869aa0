import { useState } from 'react'
import type { UnsavedDraft } from '#core/notes/unsaved-draft.ts'
import { Button, Spinner, TextArea, TextField } from '#core/ui/index.ts'
import type { NoteTemplate } from './template-file-service.ts'
import { templatesApi } from './templates-api.ts'
import type { TemplateText } from './unsaved-templates.ts'
import styles from './templates.module.css'

interface TemplateEditorProps {
  /** Undefined for a new template. */
  template?: NoteTemplate
  draft: UnsavedDraft
  onError(error: string | null): void
  onSaved(): void
}

const EXAMPLE = '# {{title}}\n\nCreated: {{date}}\n\n## Notes'
const STARTER = '# {{title}}\n\nCreated: {{date}} {{time}}\n\n## Notes\n\n'

export function TemplateEditor({ template, draft, onError, onSaved }: TemplateEditorProps) {
  const base = template?.content
  const [text, setText] = useState(() => {
    const kept = draft.isBlank ? null : (JSON.parse(draft.text) as TemplateText)
    return kept?.base === base && kept ? kept : { base, name: template?.name ?? '', content: base ?? STARTER }
  })
  const { name, content } = text
  const [isSaving, setSaving] = useState(false)

  function write(changes: Partial<TemplateText>) {
    const next = { ...text, ...changes }
    setText(next)
    draft.write(JSON.stringify(next))
    onError(null)
  }

  async function save() {
    setSaving(true)
    onError(null)
    const result = await templatesApi.update(name.trim(), content, template)
    setSaving(false)
    if (!result.success) return onError(result.error || 'Failed to save template')
    draft.saved('')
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
