import type { SlashCommandContext } from './slash-command.ts'

type Place = Pick<SlashCommandContext, 'view' | 'from' | 'pos'>

/**
 * Replaces the typed command by a text, and puts the cursor behind this text. With `select`, the cursor goes to another
 * place in the text, or selects a part of it. Its positions count from the start of the text.
 */
export function replaceTypedCommand({ view, from, pos }: Place, insert: string, select?: number | [number, number]) {
  const [start, end] = typeof select === 'object' ? select : [select ?? insert.length, select ?? insert.length]
  view.dispatch({
    changes: { from, to: pos, insert },
    selection: { anchor: from + start, head: from + end },
    scrollIntoView: true,
    userEvent: 'input.complete',
  })
  return true
}

export const removeTypedCommand = (place: Place) => replaceTypedCommand(place, '')
