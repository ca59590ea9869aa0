import { UnsavedDraft } from '#core/notes/unsaved-draft.ts'

export const unsavedCapture = new UnsavedDraft()
/** What the user has closed without saving it. It comes back selected, so that the next thought takes its place. */
export const closedCapture = new UnsavedDraft()

/** Before the form is shown. */
export async function loadUnsavedCapture(place: 'dialog' | 'window', onReplaced?: () => void): Promise<void> {
  await unsavedCapture.load(`capture-${place}`, { onReplaced })
  // A new form would break what is being typed in two lines.
  await closedCapture.load(`closed-capture-${place}`, { onReplaced: () => unsavedCapture.isBlank && onReplaced?.() })
}
