import { CodeMirror, Vim } from '@replit/codemirror-vim'

function insert(field: HTMLInputElement, text: string) {
  field.setRangeText(text.replace(/\n$/, ''), field.selectionStart ?? 0, field.selectionEnd ?? 0, 'end')
}

function insertRegister(field: HTMLInputElement, name: string) {
  const registers = Vim.getRegisterController()
  if (name === '+') void navigator.clipboard.readText().then((text) => insert(field, text))
  else if (registers.isValidRegister(name)) insert(field, registers.getRegister(name).toString())
}

function deleteWordBefore(field: HTMLInputElement) {
  const end = field.selectionStart ?? 0
  const before = field.value.slice(0, end).trimEnd()
  const word = before.match(/[\p{L}\p{N}_]+|[^\p{L}\p{N}_\s]+/gu)?.at(-1) ?? ''
  const start = before.length - word.length
  field.setRangeText('', start, end, 'end')
}

/** Where a ":" command or a search is typed, the vim layer leaves Ctrl+W and Ctrl+R to the window. */
export function editCommandLine() {
  const { openDialog } = CodeMirror.prototype
  CodeMirror.prototype.openDialog = function (template, run, options) {
    let awaitsRegister = false
    const onKeyDown = (event: KeyboardEvent, typed: string, close: () => void): boolean => {
      const field = event.target as HTMLInputElement
      const key = Vim.vimKeyFromEvent(event)
      if (awaitsRegister) {
        // Shift alone has no name.
        if (!key) return false
        awaitsRegister = false
        if (event.key.length === 1) insertRegister(field, event.key)
      } else if (options?.onKeyDown?.(event, typed, close)) return true
      else if (key === '<C-r>') awaitsRegister = true
      else if (key === '<C-w>') deleteWordBefore(field)
      else return false
      CodeMirror.e_stop(event)
      return true
    }
    return openDialog.call(this, template, run, { ...options, onKeyDown })
  }
}
