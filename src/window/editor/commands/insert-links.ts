import { trackEvent } from '#core/telemetry/index.ts'
import { getDocText } from '../dialect/index.ts'
import { insertTaskEmbedTrigger } from '../extensions/tasks/embedded-tasks.ts'
import { replaceTypedCommand } from './replace-typed-command.ts'
import type { SlashCommandContext } from './slash-command.ts'

// These commands needn't open a list: the editor offers notes after "[[" and tags after "#" anyway.
export const slashInsertWikilink = (context: SlashCommandContext): boolean => replaceTypedCommand(context, '[[]]', 2)
export const slashInsertEmbed = (context: SlashCommandContext): boolean => replaceTypedCommand(context, '![[]]', 3)
export const slashInsertTag = (context: SlashCommandContext): boolean => replaceTypedCommand(context, '#')
export const slashInsertBlockRef = (context: SlashCommandContext): boolean => replaceTypedCommand(context, '[[^]]', 3)

/** Inserts a link, with the cursor in its text or, if there is one, in its address. */
export function slashInsertUrlLink(context: SlashCommandContext): boolean {
  const { selectedText } = context
  return replaceTypedCommand(context, `[${selectedText}]()`, selectedText ? selectedText.length + 3 : 1)
}

export const slashInsertImage = (context: SlashCommandContext): boolean =>
  replaceTypedCommand(context, '![alt text]()', [2, 10])

export function slashInsertFootnote({ view, from, pos }: SlashCommandContext): boolean {
  const { doc } = view.state
  const numbers = Array.from(getDocText(doc).matchAll(/\[\^(\d+)\]/g), ([, digits]) => Number(digits))
  const mark = `[^${numbers.reduce((highest, number) => Math.max(highest, number), 0) + 1}]`
  const changes = view.state.changes([
    { from, to: pos, insert: mark },
    { from: doc.length, insert: `\n\n${mark}: ` },
  ])
  view.dispatch({
    changes,
    selection: { anchor: changes.newLength },
    scrollIntoView: true,
    userEvent: 'input.complete',
  })
  return true
}

export function slashEmbedTask({ view, from, pos }: SlashCommandContext): boolean {
  trackEvent('embed_task_triggered', { source: 'slash_command' })
  return insertTaskEmbedTrigger(view, from, pos)
}
