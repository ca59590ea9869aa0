import type { ChangeSpec } from '@codemirror/state'
import { CodeMirror } from '@replit/codemirror-vim'

/** The replacements of a running ":s" command, by their places in the text before the command. */
let gathered: ChangeSpec[] = []

/** What the last ":s" command writes, as it was typed. */
let template = ''

export const setReplacement = (typed: string) => void (template = typed)

const caseOf = { u: 'toUpperCase', U: 'toUpperCase', l: 'toLowerCase', L: 'toLowerCase' } as const
const signs = new Map([
  ['n', '\n'],
  ['r', '\n'],
  ['t', '\t'],
])

/** Returns what a replacement such as "\u&: \1" writes for a match. The vim layer knows neither "&" nor "\u". */
export function writeReplacement(typed: string, match: readonly (string | undefined)[]): string {
  // "\u" and "\l" are for one letter, "\U" and "\L" for all until "\E".
  let [letter, letters]: (keyof typeof caseOf | null)[] = [null, null]
  let written = ''
  for (const [part, escaped] of typed.matchAll(/\\([^])|[^\\&]+|[^]/g)) {
    if (escaped === 'u' || escaped === 'l') letter = escaped
    else if (escaped === 'U' || escaped === 'L') letters = escaped
    else if (escaped === 'e' || escaped === 'E') letters = null
    else {
      const index = part === '&' ? '0' : escaped
      let text = index && /\d/.test(index) ? (match[Number(index)] ?? '') : (signs.get(escaped!) ?? escaped ?? part)
      if (letters) text = text[caseOf[letters]]()
      const [first = ''] = text
      written += (letter ? first[caseOf[letter]]() : first) + text.slice(first.length)
      if (first) letter = null
    }
  }
  return written
}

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
      const { find, replace } = cursor
      let { doc } = this.cm6.state
      cursor.find = (back) => {
        ;({ doc } = this.cm6.state)
        return find.call(cursor, back)
      }
      cursor.replace = () => {
        const [from, to] = [cursor.from(), cursor.to()]
        // While the user is asked about a match, another program may write into the note and move it.
        if (!from || !to || !cursor.match || doc !== this.cm6.state.doc) return
        const insert = writeReplacement(template, cursor.match)
        // With the flag "c", the user confirms each replacement, and sees it at once.
        if (!this.curOp?.$d) replace(insert)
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
