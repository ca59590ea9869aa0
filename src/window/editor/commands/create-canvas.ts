import { canvasController } from '#core/drawings/index.ts'
import { linkName } from '#core/note-files/note-names.ts'
import { notesController, openLater, tellOfOpenFiles } from '#core/notes/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { awaitText } from '../extensions/awaited-text.ts'
import type { SlashCommandContext } from './slash-command.ts'

/** Creates a drawing, and replaces the typed command by an embed of it. If this fails, the typed command comes back. */
export async function slashCreateCanvas({ view, from, pos: to, notePath }: SlashCommandContext): Promise<boolean> {
  const typed = view.state.sliceDoc(from, to)
  const finish = awaitText(view, { from, to, label: 'Creating canvas...' })
  const name = notePath === null ? 'Untitled' : linkName(pathBaseName(notePath))
  const open = openLater(notesController.open)
  const drawing = await canvasController.create(notePath, `${name} - Canvas`)
  await finish(drawing.success ? `![[${drawing.relativePath}]]\n` : typed)
  if (!drawing.success) return false
  tellOfOpenFiles(notePath, drawing.filePath)
  const opensAtOnce = settingsStore.getState().getSetting('editor.canvasAutoOpen')
  canvasController.createdViaSlash(opensAtOnce)
  if (opensAtOnce) open(drawing.filePath, 'read', true, 'slash_canvas')
  return true
}
