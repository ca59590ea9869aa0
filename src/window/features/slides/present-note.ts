import { exportController } from '#core/export/index.ts'
import { readCurrentText } from '#core/notes/index.ts'
import { featureService } from '#core/registry/feature-services.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { settingsStore } from '#core/settings/index.ts'
import { activeNote, activePath, uiController } from '#core/workspace/index.ts'
import { withoutNoteSuffix } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'

export async function presentCurrentNote(source: 'palette' | 'shortcut'): Promise<void> {
  const path = activePath()
  const content = path && (await readCurrentText(path))
  if (content) sendWindowEvent('presentation-open', { content, source })
}

export const presentationFileName = (title: string): string => `${title.replace(/[/\\?%*:|"<>]/g, '-')}.pdf`

export async function exportPresentation(): Promise<void> {
  const note = activeNote()
  const slides = featureService('slides')
  const content = note && slides && (await readCurrentText(note.path))
  if (!content) return
  const title = withoutNoteSuffix(note.name)
  try {
    const deck = slides.renderSlideDeck(content, {
      showEndCard: settingsStore.getState().getSetting('presentation.showEndCard'),
    })
    const page = slides.buildPresentationPdfHtml(deck, title)
    const { success, error } = await exportController.exportPresentationPdf(page, presentationFileName(title))
    if (success) {
      exportController.presentationExportedPdf(deck.slideCount)
      uiController.showToast('Presentation exported successfully', 'success')
    } else if (error) uiController.showToast(`Export failed: ${error}`, 'error')
  } catch (error) {
    uiController.showToast(`Export failed: ${errorText(error)}`, 'error')
  }
}
