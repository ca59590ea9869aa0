import { fileAt } from '#core/note-files/known-files.ts'
import { UnsavedDraft } from '#core/notes/unsaved-draft.ts'
import { hold, keyOf, texts } from '#core/notes/unsaved-fields.ts'
import { withSpaceAfter } from '#shared/search/unspaced-search.ts'

export type UnsavedTask = Pick<UnsavedDraft, 'text' | 'textToGoOn' | 'write' | 'send'>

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

/** What is typed for one note stays with it, whichever note is open. */
export function unsavedTaskFor(notePath: string): UnsavedTask {
  const key = keyOf({ name: 'new task', file: fileAt(notePath), isForMany: true })
  const typed = (text: string) => ({ text, read: '' })
  const write = (text: string) => texts.setState({ [key]: text ? typed(text) : null })
  return {
    get text() {
      // Those that could not be saved stand on lines of their own.
      return (texts.getState()[key]?.text ?? '').replaceAll('\n', ' ')
    },
    get textToGoOn() {
      return withSpaceAfter(this.text)
    },
    write,
    send(text, save) {
      write('')
      return hold(key, typed(text), save())
    },
  }
}
