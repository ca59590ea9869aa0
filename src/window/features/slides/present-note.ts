import { exportController } from '#core/export/index.ts'
import { linkName } from '#core/note-files/note-names.ts'
import { readCurrentText } from '#core/notes/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { activeNote, activePath, uiController } from '#core/workspace/index.ts'
import { errorText } from '#shared/result.ts'
import { buildPresentationPdfHtml } from './presentation-page.ts'
import { renderSlideDeck } from './render-slide-deck.ts'

export async function presentCurrentNote(source: 'palette' | 'shortcut'): Promise<void> {
  const path = activePath()
  const content = path && (await readCurrentText(path))
  if (content) sendWindowEvent('presentation-open', { content, path, source })
}

export const presentationFileName = (title: string): string => `${title.replace(/[/\\?%*:|"<>]/g, '-')}.pdf`

export async function exportPresentation(): Promise<void> {
  const note = activeNote()
  const content = note && (await readCurrentText(note.path))
  if (!content) return
  const title = linkName(note.name)
  try {
    const deck = await renderSlideDeck(content, note.path, (vaultUrl) => vaultUrl)
    const page = await buildPresentationPdfHtml(deck, title)
    const { success, error } = await exportController.exportPresentationPdf(page, presentationFileName(title))
    if (success) {
      exportController.presentationExportedPdf(deck.slideCount)
      uiController.showToast('Presentation exported successfully', 'success')
    } else if (error) uiController.showToast(`Export failed: ${error}`, 'error')
  } catch (error) {
    uiController.showToast(`Export failed: ${errorText(error)}`, 'error')
  }
}
