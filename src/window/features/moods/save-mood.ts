import { dailyNotesController, type MoodRecord } from '#core/daily-notes/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { mergeFrontMatter } from '#shared/markdown/index.ts'
import { errorText } from '#shared/result.ts'

/** Saves a mood in the front matter of today's note. If this fails, shows a message and returns false. */
export async function saveMoodToDailyNote(record: MoodRecord): Promise<boolean> {
  const { mood, mood_label, mood_tags, mood_note, mood_logged } = record
  try {
    const daily = await dailyNotesController.ensureDate(todayDateString())
    if (!daily.success) throw new Error(daily.error)
    const tags = mood_tags.length ? mood_tags : undefined
    const fields = { mood, mood_label, mood_tags: tags, mood_note: mood_note || undefined, mood_logged }
    await dailyNotesController.writeNote(daily.path, (text) => mergeFrontMatter(text, fields))
    return true
  } catch (error) {
    console.error('[App] Mood save failed:', error)
    uiController.showToast(`Your mood could not be saved: ${errorText(error)}`, 'error')
    return false
  }
}
