import type { EditorState, Line } from '@codemirror/state'
import { frontMatterEnd } from '#editor/dialect/index.ts'
import { parseCalloutHeader } from '../callouts/callout-header.ts'
import { isInCodeBlock } from '../setup/code-position.ts'
import { linePrefix } from '../setup/line-prefix.ts'
import { drawnBlockAt } from './drawn-blocks.ts'

export const headingMarks = /^#{1,6}(?:[ \t]+|$)/

/** Returns the length of the marks that make a line a heading, a list item, a task, a quote or a callout. */
export function marksLength(text: string): number {
  const callout = parseCalloutHeader(text)
  if (callout) return callout.titleFrom
  const { indent, marker } = linePrefix(text)
  const marks = marker || (headingMarks.exec(text.slice(indent.length))?.[0] ?? '')
  return marks || indent.includes('>') ? indent.length + marks.length : 0
}

/** Returns where the words of a line begin, or the line's start if it has no marks that the preview hides or draws. */
export function wordsFrom(state: EditorState, { from, text }: Line): number {
  const start = from + marksLength(text)
  if (start === from || start < frontMatterEnd(state.doc) || isInCodeBlock({ state }, start)) return from
  return drawnBlockAt(state, start) ? from : start
}
