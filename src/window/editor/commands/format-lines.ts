import { headingRange } from '../extensions/formatting/index.ts'
import { parseListMarker } from '../extensions/lists/index.ts'
import type { SlashCommandContext } from './slash-command.ts'
import { replaceTypedCommand } from './replace-typed-command.ts'

/** Removes the typed command from its line, and rewrites the rest of the line. */
function rewriteLine({ view, from, pos }: SlashCommandContext, write: (text: string) => string): boolean {
  const line = view.state.doc.lineAt(from)
  const text = view.state.sliceDoc(line.from, from) + view.state.sliceDoc(pos, line.to)
  return replaceTypedCommand({ view, from: line.from, pos: line.to }, write(text))
}

export const slashSetHeading = (context: SlashCommandContext, level: number): boolean =>
  rewriteLine(context, (text) => {
    const { from, to } = headingRange(text)
    return `${text.slice(0, from)}${'#'.repeat(level)} ${text.slice(to)}`
  })

/** Matches the mark of a list item or task, a task's box alone, or the mark of a quote, but not the star of "*so*". */
const LINE_MARKER = /^(?:\s*(?:[-*+]|\d+[.)])(?:\s+\[[ xX/>]\])?(?=\s|$)|\s*\[[ xX/>]\](?=\s|$)|>)/

/** A list item keeps its indentation, and so its place in the list. */
export const slashSetLinePrefix = (context: SlashCommandContext, prefix: string): boolean =>
  rewriteLine(
    context,
    (text) => (parseListMarker(text)?.indent ?? '') + prefix + text.replace(LINE_MARKER, '').trimStart(),
  )

/** Marks the selected text. If there is none, it inserts a selected placeholder, which the next letter replaces. */
export function slashWrapInline(context: SlashCommandContext, marker: string, placeholder: string): boolean {
  const text = context.selectedText || placeholder
  return replaceTypedCommand(context, marker + text + marker, [marker.length, marker.length + text.length])
}
