import {
  dailyNoteDateResolver,
  formatDailyNoteName,
  localDateKey,
  parseDailyNoteName,
  stripLockedSuffix,
} from '#shared/paths/index.ts'
import type { FsDriver } from '../runtime/files.ts'
import { dailyNotesFolderOf, type DailyNoteSettings } from '../notes/open-daily-note-service.ts'
import { dailyNoteSettings } from '../notes/daily-note-settings.ts'
import { appStore } from '../workspace/app-store.ts'
import { dailyNotesByDate, type DailyNoteDateMap } from './daily-note-map.ts'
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

const NOT_A_DAILY_NOTE: DailyNoteNeighbors = { isDailyNote: false, previous: null, next: null }

const sortedDates = new WeakMap<DailyNoteDateMap, readonly string[]>()

function datesOf(map: DailyNoteDateMap): readonly string[] {
  let dates = sortedDates.get(map)
  if (!dates) sortedDates.set(map, (dates = [...map.keys()].sort()))
  return dates
}

/** The date of a note of the open vault; null when it is no daily note. */
export function dailyNoteDateOf(path: string): string | null {
  const { folder, dateFormat } = dailyNoteSettings()
  return dailyNoteDateResolver(appStore.getState().vaultPath, folder, dateFormat)(path)
}

/** The daily notes before and after one, whatever days lie between. */
export function dailyNoteNeighbors(path: string): DailyNoteNeighbors {
  const own = dailyNoteDateOf(path)
  if (!own) return NOT_A_DAILY_NOTE
  const map = dailyNotesByDate()
  const neighbor = (date: string | undefined): DailyNoteNeighbor | null =>
    date === undefined ? null : { path: map.get(date)!, date, dateLabel: dailyNoteDateLabel(date) }
  return {
    isDailyNote: true,
    previous: neighbor(datesOf(map).findLast((date) => date < own)),
    next: neighbor(datesOf(map).find((date) => date > own)),
  }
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
  for (const { name: fileName, isDirectory } of await fs.readdir(folder)) {
    const name = stripLockedSuffix(fileName)
    if (isDirectory || !/\.md$/i.test(name)) continue
    const day = parseDailyNoteName(name, settings.dateFormat)
    if (day && formatDailyNoteName(day, settings.dateFormat) === name.slice(0, -3))
      days[localDateKey(day)] = `${folder}/${fileName}`
  }
  return days
}
