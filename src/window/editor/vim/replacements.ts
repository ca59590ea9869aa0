import type { ChangeSpec } from '@codemirror/state'
import { CodeMirror } from '@replit/codemirror-vim'
import { keepWithinLines, matchFrom } from './matches.ts'

/** The replacements of a running ":s" command, by their places in the text before the command. */
let gathered: ChangeSpec[] = []

/** What the last ":s" command writes, as it was typed. */
let template = ''

/** The ":s" command that begins to search. */
let starting: { oncePerLine: boolean } | null = null

/** Runs a ":s" command. Without a text to write, it writes that of the last one. */
export function substitute(run: () => void, oncePerLine: boolean, typed = template) {
  template = typed
  starting = { oncePerLine }
  try {
    run()
  } finally {
    starting = null
  }
}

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

type SearchCursor = ReturnType<CodeMirror['getSearchCursor']>

/** Goes through the matches of a ":s" command, and takes what it writes for them. */
function matchesToReplace(cm: CodeMirror, query: RegExp, start: number, oncePerLine: boolean): SearchCursor {
  let next = start
  let found: ReturnType<typeof matchFrom> = null
  let { doc } = cm.cm6.state
  const find = () => {
    ;({ doc } = cm.cm6.state)
    found = matchFrom(doc, query, next)
    if (found) next = found.to + (found.match[0] ? 0 : 1)
    if (found && oncePerLine) next = Math.max(next, doc.lineAt(found.from).to + 1)
    return found?.match
  }
  return {
    find,
    findNext: find,
    findPrevious: () => null,
    from: () => (found ? cm.posFromIndex(found.from) : undefined),
    to: () => (found ? cm.posFromIndex(found.to) : undefined),
    get match() {
      return found?.match ?? null
    },
    replace() {
      // While the user is asked about a match, another program may write into the note and move it.
      if (!found || doc !== cm.cm6.state.doc) return
      const { from, to, match } = found
      const insert = writeReplacement(template, match)
      if (cm.curOp?.$d) return void gathered.push({ from, to, insert })
      // With the flag "c", the user confirms each replacement, and sees it at once.
      cm.replaceRange(insert, cm.posFromIndex(from), cm.posFromIndex(to))
      next += from + insert.length - to
      found.to = from + insert.length
    },
  }
}

/**
 * Lets ":s" change the text once. The vim layer itself changes the text, selects and scrolls for every match, which
 * freezes the window for minutes if there are thousands. Its commands run within `operation`, so this is where the
 * gathered replacements are written. Until then, the layer goes on searching in the unchanged text.
 */
export function gatherReplacements() {
  const { getSearchCursor, operation, scrollIntoView, setSelection } = CodeMirror.prototype
  Object.assign(CodeMirror.prototype, {
    getSearchCursor(this: CodeMirror, query: RegExp, start: Parameters<typeof getSearchCursor>[1]) {
      const pattern = keepWithinLines(query)
      if (!starting) return getSearchCursor.call(this, pattern, start)
      return matchesToReplace(this, pattern, this.indexFromPos(start), starting.oncePerLine)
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
