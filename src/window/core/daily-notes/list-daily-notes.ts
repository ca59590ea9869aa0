import { localDateKey, parseDailyNoteName, parseLocalDate } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import type { FsDriver } from '../runtime/files.ts'
import { once } from '../lib/once.ts'
import { dailyNotesFolderOf, type DailyNoteSettings } from '../notes/open-daily-note-service.ts'
import { readMoodFrontMatter, type NoteMood } from './moods.ts'
import { readReflectionSection, type Reflection } from './reflections.ts'

export interface DailyNoteEntry extends NoteMood {
  path: string
  filename: string
  /** YYYY-MM-DD, as its name says. */
  date: string
  dateLabel: string
  preview: string
  wordCount: number
  checklistTotal: number
  checklistDone: number
  reflection?: Reflection
}

export interface DailyNoteList {
  success: boolean
  /** Newest first. */
  entries: DailyNoteEntry[]
  error?: string
}

const PREVIEW_LENGTH = 200
/** Read at once: one after another would take its time after years of notes, and all would fill the way to the files. */
const READ_AT_ONCE = 32

const longDate = once(
  () => new Intl.DateTimeFormat('en-US', { weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' }),
)

export const dailyNoteDateLabel = (date: string): string => longDate().format(parseLocalDate(date))

/** The first words of a note, without front matter and titles. */
export function diaryPreviewText(text: string): string {
  let preview = ''
  let isInFrontMatter = false
  for (const [line] of text.matchAll(/[^\n]+/g)) {
    const words = line.trim()
    if (!preview && words === '---') isInFrontMatter = !isInFrontMatter
    else if (words && !isInFrontMatter && !line.startsWith('# ')) preview += preview ? ` ${words}` : words
    if (preview.length >= PREVIEW_LENGTH) break
  }
  return preview.slice(0, PREVIEW_LENGTH)
}

function entryOf(path: string, filename: string, date: string, text: string): DailyNoteEntry {
  const reflection = readReflectionSection(text)
  return {
    path,
    filename,
    date,
    dateLabel: dailyNoteDateLabel(date),
    preview: diaryPreviewText(text),
    wordCount: text.match(/\S+/g)?.length ?? 0,
    checklistTotal: text.match(/^- \[[ xX/-]\]/gm)?.length ?? 0,
    checklistDone: text.match(/^- \[[xX]\]/gm)?.length ?? 0,
    ...readMoodFrontMatter(text),
    ...(reflection && { reflection }),
  }
}

export const ListDailyNotesService = {
  /** All of them, or those of one day. */
  async call(fs: FsDriver, vaultPath: string, settings: DailyNoteSettings, onlyDate?: string): Promise<DailyNoteList> {
    async function read(name: string, date: string): Promise<DailyNoteEntry[]> {
      const path = `${folder}/${name}`
      try {
        return [entryOf(path, name, date, await fs.readFile(path))]
      } catch (error) {
        console.warn('[ListDailyNotesService] failed to read daily note', error)
        return []
      }
    }
    const folder = dailyNotesFolderOf(vaultPath, settings.folder)
    try {
      if (!(await fs.exists(folder))) return { success: true, entries: [] }
      const named = (await fs.readdir(folder)).flatMap(({ name }) => {
        const day = name.endsWith('.md') ? parseDailyNoteName(name, settings.dateFormat) : null
        const date = day && localDateKey(day)
        return date && (!onlyDate || date === onlyDate) ? [{ name, date }] : []
      })
      const entries: DailyNoteEntry[] = []
      for (let at = 0; at < named.length; at += READ_AT_ONCE) {
        const group = named.slice(at, at + READ_AT_ONCE)
        entries.push(...(await Promise.all(group.map(({ name, date }) => read(name, date)))).flat())
      }
      const newestFirst = (one: DailyNoteEntry, other: DailyNoteEntry) =>
        one.date < other.date ? 1 : one.date > other.date ? -1 : 0
      return { success: true, entries: entries.sort(newestFirst) }
    } catch (error) {
      console.error('[ListDailyNotesService] failed:', error)
      return { success: false, entries: [], error: errorText(error) }
    }
  },
}
