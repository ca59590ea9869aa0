import type { SlashCommandContext } from './slash-command.ts'

type Place = Pick<SlashCommandContext, 'view' | 'from' | 'pos'>

/**
 * Puts a text in the place of the typed command, and the cursor behind it. `select` counts from the start of the text:
 * where the cursor goes instead, or from where to where the text is selected.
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
