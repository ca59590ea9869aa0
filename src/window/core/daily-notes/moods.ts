import { mergeFrontMatter, readFrontMatterTexts } from '#shared/markdown/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import type { DailyNoteSettings } from '../notes/open-daily-note-service.ts'
import type { DailyNoteEntry } from './list-daily-notes.ts'
import type { DailyNoteFiles } from './daily-note-files.ts'

export const MOOD_LABELS: Readonly<Record<number, string>> = { 1: 'rough', 2: 'low', 3: 'okay', 4: 'good', 5: 'great' }

export interface MoodRecord {
  /** From 1 to 5. */
  mood: number
  mood_label: string
  mood_tags: string[]
  mood_note: string
  /** ISO time. */
  mood_logged: string
}

export interface NoteMood {
  mood?: number
  moodLabel?: string
  moodTags?: string[]
}

/** What the front matter says about the day. */
export function readMoodFrontMatter(text: string): NoteMood {
  const { mood, mood_label: moodLabel, mood_tags: moodTags } = readFrontMatterTexts(text)
  const level = typeof mood === 'string' && /^\d+/.exec(mood)
  return {
    ...(level && { mood: Number(level[0]) }),
    ...(typeof moodLabel === 'string' && { moodLabel }),
    ...(Array.isArray(moodTags) && { moodTags }),
  }
}

const textOf = (value: string | string[] = '') => (typeof value === 'string' ? value : value.join(', '))

/**
 * Writes a mood into the front matter. What the user has written as the mood in words moves to the mood's note, and a
 * new note is added to what stands there. Without `mood_tags` the old tags stay.
 */
export function writeMood(text: string, record: Omit<MoodRecord, 'mood_tags' | 'mood_note'> & Partial<MoodRecord>) {
  const { mood, mood_label, mood_tags, mood_note = '', mood_logged } = record
  const old = readFrontMatterTexts(text)
  const words = textOf(old.mood)
  const added = [/^\d+(?:[.,]\d+)?$/.test(words) ? '' : words, mood_note].filter(Boolean)
  const notes = new Set([textOf(old.mood_note), ...added].filter(Boolean))
  return mergeFrontMatter(text, {
    mood,
    mood_label,
    ...(mood_tags && { mood_tags: mood_tags.length ? mood_tags : undefined }),
    ...(added.length && { mood_note: [...notes].join('; ') }),
    mood_logged,
  })
}

export const moodService = {
  /**
   * Saves a mood for today, and keeps the tags and the note of an earlier entry. Returns the path of today's note, or
   * null if nothing was saved.
   */
  async quickSaveToToday(
    files: DailyNoteFiles,
    vaultPath: string | null,
    level: number,
    settings: DailyNoteSettings,
  ): Promise<string | null> {
    const record = { mood: level, mood_label: MOOD_LABELS[level] ?? 'unknown', mood_logged: new Date().toISOString() }
    return files.changeDay(todayDateString(), vaultPath, settings, (text) => writeMood(text, record))
  },

  async fetchHistory(
    files: DailyNoteFiles,
    vaultPath: string | null,
    settings: DailyNoteSettings,
  ): Promise<DailyNoteEntry[]> {
    const { entries } = await files.index(vaultPath, settings)
    return entries.filter(({ mood }) => mood !== undefined)
  },
}
