import { canvasController } from '#core/drawings/index.ts'
import { notesController } from '#core/notes/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { pathBaseName, withoutNoteSuffix } from '#shared/paths/index.ts'
import { awaitText } from '../extensions/awaited-text.ts'
import type { SlashCommandContext } from './slash-command.ts'

/** Makes a drawing and embeds it in the place of the typed command, which stays when that fails. */
export async function slashCreateCanvas({ view, from, pos: to, notePath }: SlashCommandContext): Promise<boolean> {
  const placeholder = view.state.sliceDoc(from, to)
  const insert = awaitText(view, { from, to, placeholder, notePath, editNote: notesController.rewrite })
  const name = notePath === null ? 'Untitled' : withoutNoteSuffix(pathBaseName(notePath))
  const drawing = await canvasController.create(notePath, `${name} - Canvas`)
  await insert(drawing.success ? `![[${drawing.relativePath}]]\n` : null)
  if (!drawing.success) return false
  const opensAtOnce = settingsStore.getState().getSetting('editor.canvasAutoOpen')
  canvasController.createdViaSlash(opensAtOnce)
  if (opensAtOnce) notesController.open(drawing.filePath, true, 'slash_canvas')
  return true
}
