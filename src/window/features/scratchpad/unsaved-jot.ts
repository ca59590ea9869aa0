import { UnsavedDraft } from '#core/notes/unsaved-draft.ts'

export const unsavedJot = new UnsavedDraft()
