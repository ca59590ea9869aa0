import type { EditorState, Text } from '@codemirror/state'
import { isFrontMatterEnd, isFrontMatterStart } from '#shared/markdown/index.ts'
import { parsedDocument, syntaxTreeField } from '#editor/dialect/index.ts'

/** The word in front of the cursor. */
export interface AutocorrectCandidate {
  from: number
  to: number
  word: string
  /** 0 or 1, between the word and the cursor. */
  trailingSpaceCount: number
}

const word = "[\\p{L}\\p{M}]+(?:['’-][\\p{L}\\p{M}]+)*"
// oxlint-disable-next-line regexp/no-super-linear-move -- it reads one word of at most `longest` letters
const wordBefore = new RegExp(`(${word})( ?)$`, 'u')
const onlyWord = new RegExp(`^${word}$`, 'u')
const goesOn = /^[\p{L}\p{M}'’-]/u
const shortest = 3
const longest = 64

/** `line` is the text of the cursor's line and begins at `lineFrom`. */
export function findAutocorrectCandidate(line: string, cursor: number, lineFrom = 0): AutocorrectCandidate | null {
  if (goesOn.test(line.slice(cursor, cursor + 2))) return null
  // One character more than the longest word, and the space
  const found = wordBefore.exec(line.slice(Math.max(0, cursor - longest - 2), cursor))
  if (!found) return null
  const [, text = '', space = ''] = found
  if (text.length < shortest || text.length > longest) return null
  const to = lineFrom + cursor - space.length
  return { from: to - text.length, to, word: text, trailingSpaceCount: space.length }
}

/** Front matter that nothing closes yet is just being written. */
function isInFrontMatter(doc: Text, position: number): boolean {
  if (!isFrontMatterStart(doc.line(1).text)) return false
  for (const line of doc.iterLines(2, doc.lineAt(position).number + 1)) if (isFrontMatterEnd(line)) return false
  return true
}

const skippedNodes = /code|link|url|comment|frontmatter|html/i

/** Words in code, addresses, tags and the like are as they should be. */
export function canAutocorrectAt(state: EditorState, { from }: AutocorrectCandidate): boolean {
  const { doc } = state
  const line = doc.lineAt(from)
  const run = /(?<!\S)\S*$/.exec(line.text.slice(0, from - line.from))![0]
  if (/[:#@/\\]$|:\/\/|www\.|\[\[|\]\]|[/\\]/.test(run) || isInFrontMatter(doc, from)) return false
  // Uses the existing syntax tree, which the editor updates with each change.
  const tree = state.field(syntaxTreeField, false) ?? parsedDocument(doc, from)
  for (let node = tree.resolveInner(from, 1); node.parent; node = node.parent) {
    if (skippedNodes.test(node.name)) return false
  }
  return true
}

/** The first suggestion that is another word, in the word's own capitals. */
export function pickCorrection(misspelled: string, suggestions: readonly string[]): string | null {
  const found = suggestions
    .map((suggestion) => suggestion.trim())
    .find((text) => onlyWord.test(text) && text.toLowerCase() !== misspelled.toLowerCase())
  if (!found) return null
  if (misspelled.toLocaleUpperCase() === misspelled) return found.toLocaleUpperCase()
  const [first = ''] = misspelled
  const isCapital = first.toLocaleLowerCase() !== first
  return isCapital ? found.replace(/^./u, (letter) => letter.toLocaleUpperCase()) : found
}
