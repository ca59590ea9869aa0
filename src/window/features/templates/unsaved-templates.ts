import { UnsavedDraft } from '#core/notes/unsaved-draft.ts'
import { templateDraft } from '#shared/notes/index.ts'

export interface TemplateText {
  /** What the template held when it was opened: once that has changed, the text would undo it. */
  base?: string
  name: string
  content: string
}

const drafts = new Map<string, UnsavedDraft>()

/** What was written and not saved of a template; a new one has no path. */
export async function loadTemplateDraft(path?: string): Promise<UnsavedDraft> {
  const name = templateDraft(path)
  const draft = drafts.get(name) ?? new UnsavedDraft()
  drafts.set(name, draft)
  await draft.load(name)
  return draft
}
