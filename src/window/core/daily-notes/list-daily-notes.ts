import { localDateKey, parseDailyNoteName, parseLocalDate } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import type { FileInfo } from '#shared/channels/index.ts'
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

interface KnownNote {
  /** Of the file and of the day that its name stands for. */
  state: string
  entry: Promise<DailyNoteEntry | null>
}

/** Those of the folder that was listed last, so that years of notes are read once. Listings at the same time share them. */
let known: ReadonlyMap<string, KnownNote> = new Map()

export const ListDailyNotesService = {
  /** All of them, or those of one day. */
  async call(fs: FsDriver, vaultPath: string, settings: DailyNoteSettings, onlyDate?: string): Promise<DailyNoteList> {
    async function read(path: string, name: string, date: string): Promise<DailyNoteEntry | null> {
      try {
        return entryOf(path, name, date, await fs.readFile(path))
      } catch (error) {
        console.warn('[ListDailyNotesService] failed to read daily note', error)
        return null
      }
    }
    const next = new Map<string, KnownNote>()
    async function find({ name, changeToken }: FileInfo, date: string): Promise<DailyNoteEntry[]> {
      const path = `${folder}/${name}`
      const state = `${changeToken} ${date}`
      const last = known.get(path)
      const note = last?.state === state ? last : { state, entry: read(path, name, date) }
      next.set(path, note)
      const entry = await note.entry
      if (!entry) next.delete(path)
      return entry ? [entry] : []
    }
    const folder = dailyNotesFolderOf(vaultPath, settings.folder)
    try {
      if (!(await fs.exists(folder))) return { success: true, entries: [] }
      const named = (await fs.readdir(folder)).flatMap((file) => {
        const day =
          file.name.endsWith('.md') && !file.isDirectory ? parseDailyNoteName(file.name, settings.dateFormat) : null
        const date = day && localDateKey(day)
        return date && (!onlyDate || date === onlyDate) ? [{ file, date }] : []
      })
      const entries: DailyNoteEntry[] = []
      for (let at = 0; at < named.length; at += READ_AT_ONCE) {
        const group = named.slice(at, at + READ_AT_ONCE)
        entries.push(...(await Promise.all(group.map(({ file, date }) => find(file, date)))).flat())
      }
      if (!onlyDate) known = next
      const newestFirst = (one: DailyNoteEntry, other: DailyNoteEntry) =>
        one.date < other.date ? 1 : one.date > other.date ? -1 : 0
      return { success: true, entries: entries.sort(newestFirst) }
    } catch (error) {
      console.error('[ListDailyNotesService] failed:', error)
      return { success: false, entries: [], error: errorText(error) }
    }
  },
}
