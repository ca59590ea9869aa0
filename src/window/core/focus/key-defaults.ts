import { isCommandPress, shortcutKeyOf, signOf } from '#shared/shortcut-key.ts'

const NO_TEXT = '[type="checkbox"], [type="radio"], [type="range"]'
export const takesText = (target: Element) =>
  (target instanceof HTMLElement && target.isContentEditable) || target.matches(`textarea, input:not(${NO_TEXT})`)

/** How far a key moves the cursor, alone and with Ctrl. */
const MOVES: Partial<Record<string, [direction: string, alone: string, withControl: string]>> = {
  ArrowLeft: ['left', 'character', 'word'],
  ArrowRight: ['right', 'character', 'word'],
  ArrowUp: ['backward', 'line', 'paragraph'],
  ArrowDown: ['forward', 'line', 'paragraph'],
  Home: ['backward', 'lineboundary', 'documentboundary'],
  End: ['forward', 'lineboundary', 'documentboundary'],
}

const EDITS: Partial<Record<string, string>> = {
  Backspace: 'delete',
  Delete: 'forwardDelete',
  Enter: 'insertLineBreak',
}

const COMMANDS: Partial<Record<string, string>> = { a: 'selectAll', c: 'copy', x: 'cut', y: 'redo', z: 'undo' }

/** Enter in a field of one line presses the first button of its form that sends it. */
function sendForm({ form }: HTMLInputElement): void {
  const button = form?.querySelector<HTMLElement>('[type="submit"]')
  if (button) button.click()
  else form?.requestSubmit()
}

/** Does in the focused text what the browser does for a key of the user, but not for an event from a script. */
export function doDefault(event: KeyboardEvent): void {
  const sign = signOf(event)
  if (sign) return void document.execCommand('insertText', false, sign)
  const field = document.activeElement
  if (event.key === 'Enter' && field instanceof HTMLInputElement) return sendForm(field)
  const selection = getSelection()
  const isCommand = isCommandPress(event)
  const move = MOVES[event.key]
  if (move) {
    const [direction, alone, withControl] = move
    return selection?.modify(event.shiftKey ? 'extend' : 'move', direction, isCommand ? withControl : alone)
  }
  const edit = EDITS[event.key]
  // In a field, only the text says whether anything is selected.
  if (edit && isCommand && edit !== EDITS.Enter && !String(selection))
    selection?.modify('extend', event.key === 'Delete' ? 'forward' : 'backward', 'word')
  const command = edit ?? (isCommand ? COMMANDS[shortcutKeyOf(event)] : undefined)
  if (command) document.execCommand(command === 'undo' && event.shiftKey ? 'redo' : command)
}
