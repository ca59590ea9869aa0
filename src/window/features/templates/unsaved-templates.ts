import { UnsavedDraft } from '#core/notes/unsaved-draft.ts'
import { templateDraft } from '#shared/notes/index.ts'

export interface TemplateText {
  /**
   * The template's text when it was opened. If the template has changed since, the unsaved text would undo that change.
   */
  base?: string
  name: string
  content: string
}

const drafts = new Map<string, UnsavedDraft>()

/** Returns the unsaved text of a template. A new template has no path. */
export async function loadTemplateDraft(path?: string): Promise<UnsavedDraft> {
  const name = templateDraft(path)
  const draft = drafts.get(name) ?? new UnsavedDraft()
  drafts.set(name, draft)
  await draft.load(name, path === undefined ? {} : { isFor: 'one vault' })
  return draft
}
