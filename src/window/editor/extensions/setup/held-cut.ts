import { EditorView } from '@codemirror/view'
import { isCommandPress, shortcutKeyOf } from '#shared/shortcut-key.ts'

function isCut(event: KeyboardEvent): boolean {
  if (event.altKey) return false
  if (event.key === 'Delete') return event.shiftKey && !event.ctrlKey
  return isCommandPress(event) && !event.shiftKey && shortcutKeyOf(event) === 'x'
}

/** Once the words are cut, a key that is still held would cut one whole line after the other. */
export const heldCut = EditorView.domEventHandlers({ keydown: (event) => event.repeat && isCut(event) })
