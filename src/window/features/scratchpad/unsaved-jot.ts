import { UnsavedDraft } from '#core/notes/unsaved-draft.ts'

export const unsavedJot = new UnsavedDraft()
/** What is typed into the small window of its own. */
export const unsavedJotOfWindow = new UnsavedDraft()
