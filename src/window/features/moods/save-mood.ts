import type { MoodRecord } from '#core/daily-notes/index.ts'
import { notesController } from '#core/notes/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { mergeFrontMatter } from '#shared/markdown/index.ts'

async function writeMood({ mood, mood_label, mood_tags, mood_note, mood_logged }: MoodRecord): Promise<void> {
  if (!appStore.getState().vaultPath) return
  const daily = await notesController.openDaily(0)
  if (!daily.success) throw new Error(daily.error)
  const tags = mood_tags.length ? mood_tags : undefined
  const fields = { mood, mood_label, mood_tags: tags, mood_note: mood_note || undefined, mood_logged }
  await notesController.rewrite(daily.path, (text) => mergeFrontMatter(text, fields))
}

/** Into the front matter of today's note. */
export async function saveMoodToDailyNote(record: MoodRecord): Promise<void> {
  try {
    await writeMood(record)
  } catch (error) {
    console.error('[App] Mood save failed:', error)
    uiController.showToast('Your mood could not be saved', 'error')
  }
}
