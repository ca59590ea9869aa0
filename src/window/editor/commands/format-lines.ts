import type { SlashCommandContext } from './slash-command.ts'
import { replaceTypedCommand } from './replace-typed-command.ts'

/** Writes the line anew from what it holds besides the typed command. */
function rewriteLine({ view, from, pos }: SlashCommandContext, write: (text: string) => string): boolean {
  const line = view.state.doc.lineAt(from)
  const text = view.state.sliceDoc(line.from, from) + view.state.sliceDoc(pos, line.to)
  return replaceTypedCommand({ view, from: line.from, pos: line.to }, write(text))
}

export const slashSetHeading = (context: SlashCommandContext, level: number): boolean =>
  rewriteLine(context, (text) => `${'#'.repeat(level)} ${text.replace(/^#{1,6}\s/, '').trimStart()}`)

/** An item's mark with its box, a box alone, or a quote's mark. What only begins like one, as "*so*" does, stays. */
const LINE_MARKER = /^(?:\s*(?:[-*+]|\d+[.)])(?:\s+\[[ xX/>]\])?(?=\s|$)|\s*\[[ xX/>]\](?=\s|$)|>)/

export const slashSetLinePrefix = (context: SlashCommandContext, prefix: string): boolean =>
  rewriteLine(context, (text) => prefix + text.replace(LINE_MARKER, '').trimStart())

/** With a placeholder where nothing is selected: typing replaces it. */
export function slashWrapInline(context: SlashCommandContext, marker: string, placeholder: string): boolean {
  const text = context.selectedText || placeholder
  return replaceTypedCommand(context, marker + text + marker, [marker.length, marker.length + text.length])
}
