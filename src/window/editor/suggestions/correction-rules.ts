import type { EditorState, Text } from '@codemirror/state'
import { isFrontMatterEnd, isFrontMatterStart } from '#shared/markdown/index.ts'
import { parsedDocument, syntaxTreeField } from '#editor/dialect/index.ts'
import { linePrefix } from '../extensions/setup/line-prefix.ts'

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

const germanWords =
  /(?<!\p{L})(?:der|das|und|ist|nicht|ein|eine|mit|für|auf|zu|den|dem|im|wir|ich|sie|es|von)(?!\p{L})/giu
const englishWords = /(?<!\p{L})(?:the|and|of|to|is|are|a|for|with|we|i|it|that|on|at|be|you|this)(?!\p{L})/giu
const contextLength = 1000

/** The spell checker knows several languages, and only in German capitals are no sign of a name. */
function isGerman(text: string): boolean {
  return (text.match(germanWords)?.length ?? 0) > (text.match(englishWords)?.length ?? 0)
}

/** A capitalised word inside a sentence or item is a name, which no dictionary has to know. */
function isName({ doc }: EditorState, { from, word }: AutocorrectCandidate): boolean {
  const [first = ''] = word
  if (first.toLocaleLowerCase() === first) return false
  const line = doc.lineAt(from)
  const { indent, marker } = linePrefix(line.text)
  const before = line.text
    .slice(indent.length + marker.length, from - line.from)
    .trimEnd()
    .slice(-longest)
  if (!before || /[.!?…:]["'”’»)\]]*$|["“„«(]$|^#+$/.test(before)) return false
  return !isGerman(doc.sliceString(Math.max(0, from - contextLength), Math.min(doc.length, line.to)))
}

/** Words in code, addresses, tags and the like are as they should be. */
export function canAutocorrectAt(state: EditorState, candidate: AutocorrectCandidate): boolean {
  const { from } = candidate
  const { doc } = state
  const line = doc.lineAt(from)
  const run = /(?<!\S)\S*$/.exec(line.text.slice(0, from - line.from))![0]
  if (/[:#@/\\]$|:\/\/|www\.|\[\[|\]\]|[/\\]/.test(run) || isInFrontMatter(doc, from) || isName(state, candidate))
    return false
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
