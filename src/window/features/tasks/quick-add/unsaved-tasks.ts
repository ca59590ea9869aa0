import { UnsavedDraft } from '#core/notes/unsaved-draft.ts'

/** What is typed into each field for new tasks, until it is a task. */
export const unsavedTasks = {
  page: new UnsavedDraft(' '),
  'right-bar': new UnsavedDraft(' '),
  dialog: new UnsavedDraft(' '),
  window: new UnsavedDraft(' '),
}

/** Before the field is shown. */
export const loadUnsavedTask = (place: keyof typeof unsavedTasks, onReplaced?: () => void): Promise<void> =>
  unsavedTasks[place].load(`task-${place}`, { onReplaced })
