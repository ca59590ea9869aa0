import type { ChangeSpec } from '@codemirror/state'
import { CodeMirror } from '@replit/codemirror-vim'

/** The replacements of a running ":s" command, by their places in the text before the command. */
let gathered: ChangeSpec[] = []

/**
 * Lets ":s" change the text once. The vim layer itself changes the text, selects and scrolls for every match, which
 * freezes the window for minutes if there are thousands. Its commands run within `operation`, so this is where the
 * gathered replacements are written. Until then, the layer goes on searching in the unchanged text.
 */
export function gatherReplacements() {
  const { getSearchCursor, operation, scrollIntoView, setSelection } = CodeMirror.prototype
  Object.assign(CodeMirror.prototype, {
    getSearchCursor(this: CodeMirror, ...search: Parameters<typeof getSearchCursor>) {
      const cursor = getSearchCursor.apply(this, search)
      const { replace } = cursor
      cursor.replace = (insert) => {
        const [from, to] = [cursor.from(), cursor.to()]
        // With the flag "c", the user confirms each replacement, and sees it at once.
        if (!this.curOp?.$d || !from || !to) replace(insert)
        else gathered.push({ from: this.indexFromPos(from), to: this.indexFromPos(to), insert })
      }
      return cursor
    },
    setSelection(this: CodeMirror, ...selection: Parameters<typeof setSelection>) {
      if (!gathered.length) setSelection.apply(this, selection)
    },
    scrollIntoView(this: CodeMirror, ...place: Parameters<typeof scrollIntoView>) {
      if (!gathered.length) scrollIntoView.apply(this, place)
    },
    operation<Result>(this: CodeMirror, work: () => Result): Result {
      return operation.call(this, () => {
        try {
          return work()
        } finally {
          const changes = gathered
          gathered = []
          if (changes.length && !this.cm6.state.readOnly) this.cm6.dispatch({ changes, userEvent: 'input.replace.all' })
        }
      }) as Result
    },
  })
}
