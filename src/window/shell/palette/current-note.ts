import { notesController, uiController } from '#core/controllers/index.ts'
import { featureService } from '#core/registry/feature-services.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { errorText, exportController, type ExportFormat } from '#core/services/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore, findNote, findTab } from '#core/stores/index.ts'

/** The note of the first pane, also while the other one has the focus. */
function currentNote(): { path: string; title: string } | null {
  const state = appStore.getState()
  const path = findTab(state, state.activeTabId)?.path
  const note = path && findNote(state.notes, path)
  return note ? { path: note.path, title: note.name.replace(/\.(?:md|markdown)$/i, '') } : null
}

export async function presentCurrentNote(): Promise<void> {
  const state = appStore.getState()
  const path = findTab(state, state.activeTabId)?.path
  const content = path && (await notesController.read(path))
  if (content) sendWindowEvent('presentation-open', { content, source: 'palette' })
}

export async function exportCurrentNote(format: ExportFormat): Promise<void> {
  const note = currentNote()
  const content = note && (await notesController.read(note.path))
  if (note && content) await exportController.exportNote(format, note.title, content, note.path)
}

export const presentationFileName = (title: string): string => `${title.replace(/[/\\?%*:|"<>]/g, '-')}.pdf`

export async function exportPresentation(): Promise<void> {
  const note = currentNote()
  const slides = featureService('slides')
  const content = note && slides && (await notesController.read(note.path))
  if (!content) return
  try {
    const deck = slides.renderSlideDeck(content, { showEndCard: settingsStore.getState().getSetting('presentation.showEndCard') })
    const page = slides.buildPresentationPdfHtml(deck, note.title)
    const { success, error } = await exportController.exportPresentationPdf(page, presentationFileName(note.title))
    if (success) {
      exportController.presentationExportedPdf(deck.slideCount)
      uiController.showToast('Presentation exported successfully', 'success')
    } else if (error) uiController.showToast(`Export failed: ${error}`, 'error')
  } catch (error) {
    uiController.showToast(`Export failed: ${errorText(error)}`, 'error')
  }
}
