import type { MoodRecord } from '#core/daily-notes/index.ts'
import { notesController } from '#core/notes/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { openEditorRegistry } from '#core/note-files/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { mergeFrontMatter } from '#shared/markdown/index.ts'

async function writeMood({ mood, mood_label, mood_tags, mood_note, mood_logged }: MoodRecord): Promise<void> {
  if (!appStore.getState().vaultPath) return
  const daily = await notesController.openDaily(0)
  if (!daily.success) return
  // What is being typed into the note is part of it.
  await openEditorRegistry.flush(daily.path)
  const text = await notesController.read(daily.path)
  if (text === null) return
  const tags = mood_tags.length ? mood_tags : undefined
  const fields = { mood, mood_label, mood_tags: tags, mood_note: mood_note || undefined, mood_logged }
  if (await notesController.write(daily.path, mergeFrontMatter(text, fields), { index: true })) {
    sendWindowEvent('note-content-updated', { path: daily.path })
  }
}

/** Into the front matter of today's note. */
export async function saveMoodToDailyNote(record: MoodRecord): Promise<void> {
  try {
    await writeMood(record)
  } catch (error) {
    console.error('[App] Mood save failed:', error)
  }
}
