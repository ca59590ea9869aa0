import { dailyNotesController, writeMood, type MoodRecord } from '#core/daily-notes/index.ts'
import { notesController } from '#core/notes/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'

/** Saves a mood in the front matter of today's note. If this fails, shows a message and returns false. */
export async function saveMoodToDailyNote(record: MoodRecord): Promise<boolean> {
  try {
    const daily = await dailyNotesController.ensureDate(todayDateString())
    if (!daily.success) throw new Error(daily.error)
    await notesController.rewriteAsAct(daily.path, (text) => writeMood(text, record))
    return true
  } catch (error) {
    console.error('[App] Mood save failed:', error)
    uiController.showToast(`Your mood could not be saved: ${errorText(error)}`, 'error')
    return false
  }
}
