import { savePicture } from '#core/ui/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { todayDateString } from '#shared/paths/index.ts'

/** Saves the chart as a picture, without what can be pressed. */
export async function exportTimeline(container: HTMLElement): Promise<void> {
  container.classList.add('cm-timeline-exporting')
  try {
    await savePicture(container, `timeline-${todayDateString()}.png`, '#1a1a2e')
  } catch (error) {
    console.error('Failed to export timeline:', error)
    uiController.showToast('The picture could not be saved', 'error')
  } finally {
    container.classList.remove('cm-timeline-exporting')
  }
}
