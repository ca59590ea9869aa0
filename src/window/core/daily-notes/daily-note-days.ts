import {
  formatDailyNoteName,
  forwardSlashPath,
  localDateKey,
  parseDailyNoteName,
  pathBaseName,
  pathDirName,
} from '#shared/paths/index.ts'
import type { FsDriver } from '../runtime/files.ts'
import { dailyNotesFolderOf, type DailyNoteSettings } from '../notes/open-daily-note-service.ts'
import { dailyNoteDateLabel } from './list-daily-notes.ts'

export interface DailyNoteNeighbor {
  path: string
  date: string
  dateLabel: string
}

export interface DailyNoteNeighbors {
  isDailyNote: boolean
  previous: DailyNoteNeighbor | null
  next: DailyNoteNeighbor | null
}

export const NOT_A_DAILY_NOTE: DailyNoteNeighbors = { isDailyNote: false, previous: null, next: null }

function dateOfName(name: string, { dateFormat }: DailyNoteSettings): string | null {
  const day = name.endsWith('.md') ? parseDailyNoteName(name, dateFormat) : null
  return day && localDateKey(day)
}

export const DailyNoteNeighborsService = {
  /** The daily notes before and after one, whatever days lie between. */
  async call(
    fs: FsDriver,
    vaultPath: string,
    notePath: string,
    settings: DailyNoteSettings,
  ): Promise<DailyNoteNeighbors> {
    try {
      const folder = dailyNotesFolderOf(vaultPath, settings.folder)
      const path = forwardSlashPath(notePath)
      const own = dateOfName(pathBaseName(path), settings)
      if (!own || pathDirName(path).toLowerCase() !== folder.toLowerCase()) return NOT_A_DAILY_NOTE
      let previous: DailyNoteNeighbor | null = null
      let next: DailyNoteNeighbor | null = null
      for (const { name, isDirectory } of await fs.readdir(folder)) {
        const date = isDirectory ? null : dateOfName(name, settings)
        if (!date) continue
        const neighbor = () => ({ path: `${folder}/${name}`, date, dateLabel: dailyNoteDateLabel(date) })
        if (date < own && date >= (previous?.date ?? '')) previous = neighbor()
        if (date > own && (!next || date < next.date)) next = neighbor()
      }
      return { isDailyNote: true, previous, next }
    } catch (error) {
      console.error('[DailyNoteNeighborsService] failed:', error)
      return NOT_A_DAILY_NOTE
    }
  },
}

/** The path of each day's own note; others may only begin with a date. */
export async function dailyNoteCalendarIndex(
  fs: FsDriver,
  vaultPath: string,
  settings: DailyNoteSettings,
): Promise<Record<string, string>> {
  const folder = dailyNotesFolderOf(vaultPath, settings.folder)
  const days: Record<string, string> = {}
  if (!(await fs.exists(folder))) return days
  for (const { name, isDirectory } of await fs.readdir(folder)) {
    if (isDirectory || !/\.md$/i.test(name)) continue
    const day = parseDailyNoteName(name, settings.dateFormat)
    if (day && formatDailyNoteName(day, settings.dateFormat) === name.slice(0, -3))
      days[localDateKey(day)] = `${folder}/${name}`
  }
  return days
}
