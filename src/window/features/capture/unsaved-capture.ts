import { UnsavedDraft } from '#core/notes/unsaved-draft.ts'

export const unsavedCapture = new UnsavedDraft()
