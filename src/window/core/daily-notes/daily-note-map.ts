import {
  DEFAULT_DAILY_NOTE_FORMAT,
  dailyNoteDateResolver,
  type DailyNotePlace,
  formatDailyNoteName,
  isAtOrBelow,
  isBelow,
  parseLocalDate,
  pathBaseName,
  stripLockedSuffix,
  withoutClosingSlashes,
} from '#shared/paths/index.ts'
import { dailyNoteSettings } from '../notes/daily-note-settings.ts'
import { dailyNotesFolderOf } from '../notes/open-daily-note-service.ts'
import { appStore } from '../workspace/app-store.ts'
import { changeBetween, type NoteListChange } from '../workspace/note-list.ts'
import type { NoteRecord } from '../note-files/note-records.ts'

/** Maps each day as YYYY-MM-DD to the path of its note. */
export type DailyNoteDateMap = ReadonlyMap<string, string>

interface DailyNotes {
  open: DailyNoteDateMap
  /** Only days without another note. */
  locked: DailyNoteDateMap
}

function dailyNotesAmong(paths: Iterable<string>, place: DailyNotePlace): DailyNotes {
  const open = new Map<string, string>()
  const locked = new Map<string, string>()
  const dateOf = dailyNoteDateResolver(place.vaultPath, place.folder, place.dateFormat)
  const isNamed = (path: string, date: string) =>
    pathBaseName(path) === `${formatDailyNoteName(parseLocalDate(date), place.dateFormat)}.md`
  for (const path of paths) {
    const plain = stripLockedSuffix(path)
    const date = dateOf(plain)
    const map = plain === path ? open : locked
    const known = date && map.get(date)
    // If several names begin with the date, the note that is named only by the date wins, since Yorv writes to that
    // one.
    if (date && !(known && isNamed(stripLockedSuffix(known), date))) map.set(date, path)
  }
  for (const date of open.keys()) locked.delete(date)
  return { open, locked }
}

function* filesOf(notes: readonly NoteRecord[]): Generator<string> {
  for (const { path, isDirectory } of notes) if (!isDirectory) yield path
}

function touches(folder: string, change: NoteListChange): boolean {
  if ('added' in change) return change.added.some(({ path }) => isBelow(path, folder))
  const paths = 'removed' in change ? change.removed : change.renamed.flatMap(({ from, to }) => [from, to])
  return paths.some((path) => isBelow(path, folder) || isAtOrBelow(folder, path))
}

let last: { notes: readonly NoteRecord[]; place: DailyNotePlace; days: DailyNotes } | undefined

function dailyNotes(): DailyNotes {
  const { notes, vaultPath } = appStore.getState()
  const { folder, dateFormat } = dailyNoteSettings()
  const place = { vaultPath, folder, dateFormat }
  const isSamePlace =
    last?.place.vaultPath === vaultPath && last.place.folder === folder && last.place.dateFormat === dateFormat
  if (last && isSamePlace) {
    if (last.notes === notes) return last.days
    const change = changeBetween(last.notes, notes)
    if (change === null || (change && !touches(`${vaultPath}/${folder}`, change))) {
      last.notes = notes
      return last.days
    }
  }
  last = { notes, place, days: dailyNotesAmong(filesOf(notes), place) }
  return last.days
}

/** Returns the daily notes of the open vault. The map stays the same object until a daily note is added or removed. */
export const dailyNotesByDate = (): DailyNoteDateMap => dailyNotes().open

/** Returns the days of which only a protected note is known. Lists can show that it exists, but nothing of its text. */
export const protectedDailyNotes = (): DailyNoteDateMap => dailyNotes().locked

/** Returns the path of the note for a day, given as YYYY-MM-DD. */
export const dailyNotePathOf = (date: string): string | null => dailyNotesByDate().get(date) ?? null

/** Returns the path that the note of a day has, or will get. */
export function likelyDailyNotePath(date: string): string {
  const { folder, dateFormat } = dailyNoteSettings()
  const vault = withoutClosingSlashes(appStore.getState().vaultPath ?? '')
  const name = formatDailyNoteName(parseLocalDate(date), dateFormat || DEFAULT_DAILY_NOTE_FORMAT)
  return dailyNotePathOf(date) ?? `${dailyNotesFolderOf(vault, folder)}/${name}.md`
}
