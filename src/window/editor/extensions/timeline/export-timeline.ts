import { todayDateString } from '#shared/paths/index.ts'

/** Saves the chart as a picture, without what can be pressed. */
export async function exportTimeline(container: HTMLElement): Promise<void> {
  container.classList.add('cm-timeline-exporting')
  try {
    const { toPng } = await import('html-to-image')
    const link = document.createElement('a')
    link.href = await toPng(container, { backgroundColor: '#1a1a2e', pixelRatio: 2 })
    link.download = `timeline-${todayDateString()}.png`
    link.click()
  } catch (error) {
    console.error('Failed to export timeline:', error)
  } finally {
    container.classList.remove('cm-timeline-exporting')
  }
}
