import type { TemplateRunResult } from '#workers/templates/messages.ts'
import { TEMPLATE_CURSOR_MARKER } from './simple-variables.ts'

/** Takes out the marks that a script has written for the caret, and leaves ours in place of the first in their order. */
export function placeCursor({ output, cursors }: Pick<TemplateRunResult, 'output' | 'cursors'>): string {
  const first = Math.min(...cursors.map(({ order }) => order))
  let text = ''
  let at = 0
  for (const { index, order } of cursors) {
    const mark = `<%CURSOR_${order}%>`
    // Texts of the note in front of it may hold the same characters.
    const found = output.indexOf(mark, Math.max(at, index))
    if (found < 0) continue
    text += output.slice(at, found) + (order === first ? TEMPLATE_CURSOR_MARKER : '')
    at = found + mark.length
  }
  return text + output.slice(at)
}
