import { exportController } from '#core/export/index.ts'
import { linkName } from '#core/note-files/note-names.ts'
import { readCurrentText } from '#core/notes/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { activeNote, focusedPath, uiController } from '#core/workspace/index.ts'
import { isMarkdownNotePath, stripLockedSuffix } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { buildPresentationPdfHtml } from './presentation-page.ts'
import { renderSlideDeck, type SlideDeck } from './render-slide-deck.ts'

/** Returns the text of the open file if it is a note. A message says so if there is nothing to present. */
async function readForSlides(path: string | null = null): Promise<string | null> {
  const isNote = path !== null && isMarkdownNotePath(stripLockedSuffix(path))
  const text = isNote ? await readCurrentText(path) : null
  if (text?.trim()) return text
  uiController.showToast('Open a note with some text first', 'info')
  return null
}

export async function presentCurrentNote(source: 'palette' | 'shortcut'): Promise<void> {
  const path = focusedPath()
  const content = await readForSlides(path)
  if (path && content) sendWindowEvent('presentation-open', { content, path, source })
}

export const presentationFileName = (title: string): string => `${title.replace(/[/\\?%*:|"<>]/g, '-')}.pdf`

const successText = ({ tooFull }: SlideDeck) =>
  tooFull.length
    ? `Exported, but not everything fits on slide${tooFull.length > 1 ? 's' : ''} ${tooFull.join(', ')}`
    : 'Presentation exported successfully'

export async function exportPresentation(): Promise<void> {
  const note = activeNote()
  const content = await readForSlides(note?.path)
  if (!note || !content) return
  const title = linkName(note.name)
  try {
    const deck = await renderSlideDeck(content, note.path, (vaultUrl) => vaultUrl)
    const page = await buildPresentationPdfHtml(deck, title)
    const { success, error } = await exportController.exportPresentationPdf(page, presentationFileName(title))
    if (success) {
      exportController.presentationExportedPdf(deck.slideCount)
      uiController.showToast(successText(deck), deck.tooFull.length ? 'warning' : 'success')
    } else if (error) uiController.showToast(`Export failed: ${error}`, 'error')
  } catch (error) {
    uiController.showToast(`Export failed: ${errorText(error)}`, 'error')
  }
}
