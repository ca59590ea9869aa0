import { Pencil, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { mayDelete, notesController } from '#core/notes/index.ts'
import type { UnsavedDraft } from '#core/notes/unsaved-draft.ts'
import { settingsStore } from '#core/settings/index.ts'
import { Button, IconButton } from '#core/ui/index.ts'
import { NewNoteForm } from './new-note-form.tsx'
import { TemplateCard } from './template-card.tsx'
import { TemplateEditor } from './template-editor.tsx'
import type { NoteTemplate } from './template-file-service.ts'
import { TemplateList } from './template-list.tsx'
import { templatesApi } from './templates-api.ts'
import { loadTemplateDraft } from './unsaved-templates.ts'
import { useTemplates } from './use-templates.ts'

/** The steps of the dialog: the user chooses a template and names the new note, or writes a template. */
type Step =
  | { mode: 'select' }
  | { mode: 'name'; template: NoteTemplate }
  | { mode: 'editor'; template?: NoteTemplate; draft: UnsavedDraft }

const SELECT: Step = { mode: 'select' }

const titleOf = (step: Step): string => {
  if (step.mode === 'select') return 'Templates'
  if (step.mode === 'name') return 'New Note from Template'
  return step.template ? 'Edit Template' : 'New Template'
}

export default function TemplatesModal({ onClose }: { onClose(): void }) {
  const { templates, reload, error, setError } = useTemplates()
  const [step, showStep] = useState(SELECT)
  const [targetFolder, setTargetFolder] = useState('')
  const [isLoadingDefaults, setLoadingDefaults] = useState(false)
  /** Each step begins without the error of the one before. */
  function setStep(next: Step) {
    setError(null)
    showStep(next)
  }
  const write = async (template?: NoteTemplate) =>
    setStep({ mode: 'editor', template, draft: await loadTemplateDraft(template?.path) })

  async function loadDefaults() {
    setLoadingDefaults(true)
    setError(null)
    const result = await templatesApi.initialize()
    if (!result.success) setError(result.error || 'Failed to create templates folder')
    setLoadingDefaults(false)
    reload(null)
  }

  async function remove({ path, name }: NoteTemplate) {
    const isForGood = !settingsStore.getState().getSetting('files.trashInsteadOfDelete')
    if (isForGood && !(await mayDelete('item', name))) return
    const result = await templatesApi.destroy(path)
    if (!result.success) return setError(result.error || 'Failed to delete template')
    const draft = await loadTemplateDraft(path)
    draft.saved('')
  }

  function back() {
    setTargetFolder('')
    setStep(SELECT)
  }

  const isFirst = step.mode === 'select'
  return (
    <TemplateCard
      title={titleOf(step)}
      error={error}
      isWide={step.mode === 'editor'}
      onBack={isFirst ? undefined : () => setStep(SELECT)}
      onEscape={isFirst ? onClose : back}
      onClose={onClose}
      actions={
        isFirst &&
        templates !== null &&
        templates.length > 0 && (
          <Button kind="plain" icon={Plus} onClick={() => void write()}>
            New
          </Button>
        )
      }
    >
      {step.mode === 'select' && (
        <TemplateList
          templates={isLoadingDefaults ? null : templates}
          onChoose={(template) => setStep({ mode: 'name', template })}
          rowActions={(template) => (
            <>
              <IconButton icon={Pencil} label="Edit template" onClick={() => void write(template)} />
              <IconButton icon={Trash2} label="Delete template" onClick={() => void remove(template)} />
            </>
          )}
          whenNone={
            <>
              Get started with default templates or create your own
              <div>
                <Button kind="main" onClick={() => void loadDefaults()}>
                  Load Defaults
                </Button>
                <Button onClick={() => void write()}>Create Custom</Button>
              </div>
            </>
          }
        />
      )}
      {step.mode === 'name' && (
        <NewNoteForm
          template={step.template}
          targetFolder={targetFolder}
          onTargetFolder={setTargetFolder}
          onError={setError}
          onCreated={(path, charactersBehind) => {
            onClose()
            notesController.open(path, { goesOn: true, charactersBehind }, true, 'command_palette')
          }}
        />
      )}
      {step.mode === 'editor' && (
        <TemplateEditor
          template={step.template}
          draft={step.draft}
          onError={setError}
          onSaved={() => {
            reload()
            setStep(SELECT)
          }}
        />
      )}
    </TemplateCard>
  )
}
