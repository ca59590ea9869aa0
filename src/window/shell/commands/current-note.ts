import { appStore, findNote, uiController, activePath } from '#core/workspace/index.ts'
import { featureService } from '#core/registry/feature-services.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { exportController, type ExportFormat } from '#core/export/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { withoutNoteSuffix } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { exportNoteAt, readCurrentText } from '../note-actions.ts'

/** The note of the first pane, also while the other one has the focus. */
function currentNote(): { path: string; title: string } | null {
  const state = appStore.getState()
  const path = activePath(state)
  const note = path && findNote(state.notes, path)
  return note ? { path: note.path, title: withoutNoteSuffix(note.name) } : null
}

export async function presentCurrentNote(source: 'palette' | 'shortcut'): Promise<void> {
  const path = activePath()
  const content = path && (await readCurrentText(path))
  if (content) sendWindowEvent('presentation-open', { content, source })
}

export async function exportCurrentNote(format: ExportFormat): Promise<void> {
  const note = currentNote()
  if (note) await exportNoteAt(note.path, format)
}

export const presentationFileName = (title: string): string => `${title.replace(/[/\\?%*:|"<>]/g, '-')}.pdf`

export async function exportPresentation(): Promise<void> {
  const note = currentNote()
  const slides = featureService('slides')
  const content = note && slides && (await readCurrentText(note.path))
  if (!content) return
  try {
    const deck = slides.renderSlideDeck(content, {
      showEndCard: settingsStore.getState().getSetting('presentation.showEndCard'),
    })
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
