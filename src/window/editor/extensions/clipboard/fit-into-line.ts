import type { EditorState } from '@codemirror/state'
import { linePrefix } from '../setup/line-prefix.ts'

const listItem = /^(?:-|\d+\.) /
const otherBlock = /^(?:#{1,6} |> |\| |`{3}|\$\$|---$)/m

export interface PageText {
  markdown: string
  /** Whether it has no blocks but one paragraph: "1. April" is a day there, and no item of a list. */
  isSentence: boolean
}

/** One line as a part of a sentence: whoever copies a word of a heading gets the heading with it. */
export const asWords = ({ markdown, isSentence }: PageText): string =>
  isSentence ? markdown : markdown.replace(/^(?:(?:-|\d+\.) (?:\[[ x]\] )?|#{1,6} |> )/, '')

/** The change that puts a page's Markdown into the note: its blocks on lines of their own, within the list or quote there. */
export function fitIntoLine({ doc }: EditorState, from: number, to: number, page: PageText) {
  const { markdown } = page
  const line = doc.lineAt(from)
  const { indent, marker } = linePrefix(line.text)
  const words = line.from + indent.length + marker.length
  const plain = { from, to, insert: markdown }
  if (from < words || page.isSentence) return plain
  const isBehindWords = doc.sliceString(words, from).trim() !== ''
  const isBeforeWords = doc.sliceString(to, doc.lineAt(to).to).trim() !== ''
  const isList = listItem.test(markdown)
  const isBlock = isList || markdown.search(otherBlock) === 0
  if (!markdown.includes('\n') && (isBehindWords || isBeforeWords)) return { ...plain, insert: asWords(page) }
  const joinsList = isList && marker !== ''
  const margin = joinsList ? indent : indent + ' '.repeat(marker.replace(/\[.\]\s$/, '').length)
  const blankLine = `\n${margin.trimEnd()}\n`
  // Among tasks, each new item is one.
  const items = joinsList && marker.includes('[') ? markdown.replace(/^- (?!\[[ x]\] )/gm, '- [ ] ') : markdown
  const text =
    items.replace(/\n(?!\n|$)/g, `\n${margin}`).replace(/\n(?=\n)/g, `\n${margin.trimEnd()}`) +
    (isBlock && isBeforeWords ? blankLine + margin : '')
  if (isBlock && isBehindWords) return { from, to, insert: (joinsList ? '\n' : blankLine) + margin + text }
  // The new items take the place of the empty one.
  return joinsList ? { from: line.from + indent.length, to, insert: text } : { from, to, insert: text }
}
