import {
  dailyNoteDateResolver,
  formatDailyNoteName,
  isAtOrBelow,
  isBelow,
  parseLocalDate,
  pathBaseName,
} from '#shared/paths/index.ts'
import { dailyNoteSettings } from '../notes/daily-note-settings.ts'
import { appStore } from '../workspace/app-store.ts'
import { changeBetween, type NoteListChange } from '../workspace/note-list.ts'
import type { NoteRecord } from '../note-files/note-records.ts'

export interface DailyNotePlace {
  vaultPath: string | null
  folder: string
  dateFormat: string
}

/** From YYYY-MM-DD to the path of that day's note. */
export type DailyNoteDateMap = ReadonlyMap<string, string>

function dailyNoteDateMap(paths: Iterable<string>, place: DailyNotePlace): DailyNoteDateMap {
  const map = new Map<string, string>()
  const dateOf = dailyNoteDateResolver(place.vaultPath, place.folder, place.dateFormat)
  const isNamed = (path: string, date: string) =>
    pathBaseName(path) === `${formatDailyNoteName(parseLocalDate(date), place.dateFormat)}.md`
  for (const path of paths) {
    const date = dateOf(path)
    const known = date && map.get(date)
    // The note that bears just the date is the one that Yorv writes to, whatever else begins with it.
    if (date && !(known && isNamed(known, date))) map.set(date, path)
  }
  return map
}

function* filesOf(notes: readonly NoteRecord[]): Generator<string> {
  for (const { path, isDirectory } of notes) if (!isDirectory) yield path
}

function touches(folder: string, change: NoteListChange): boolean {
  if ('added' in change) return change.added.some(({ path }) => isBelow(path, folder))
  const paths = 'removed' in change ? change.removed : Object.values(change.renamed)
  return paths.some((path) => isBelow(path, folder) || isAtOrBelow(folder, path))
}

let last: { notes: readonly NoteRecord[]; place: DailyNotePlace; map: DailyNoteDateMap } | undefined

/** The daily notes of the open vault. The same map until one comes or goes. */
export function dailyNotesByDate(): DailyNoteDateMap {
  const { notes, vaultPath } = appStore.getState()
  const { folder, dateFormat } = dailyNoteSettings()
  const place = { vaultPath, folder, dateFormat }
  const isSamePlace =
    last?.place.vaultPath === vaultPath && last.place.folder === folder && last.place.dateFormat === dateFormat
  if (last && isSamePlace) {
    if (last.notes === notes) return last.map
    const change = changeBetween(last.notes, notes)
    if (change === null || (change && !touches(`${vaultPath}/${folder}`, change))) {
      last.notes = notes
      return last.map
    }
  }
  last = { notes, place, map: dailyNoteDateMap(filesOf(notes), place) }
  return last.map
}

/** The note of a day, YYYY-MM-DD. */
export const dailyNotePathOf = (date: string): string | null => dailyNotesByDate().get(date) ?? null
