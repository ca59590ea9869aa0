import { fillSimplePlaceholders } from '#shared/notes/index.ts'
import {
  dailyNotesFolderName,
  DEFAULT_DAILY_NOTE_FORMAT,
  formatDailyNoteName,
  forwardSlashPath,
  isLockedFilePath,
  LOCKED_FILE_SUFFIX,
  pathDirName,
} from '#shared/paths/index.ts'
import type { IpcResult } from '#shared/result.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'
import { errorCode, errorText } from '#shared/result.ts'
import { createNoteFile, indexNewNote } from '../note-files/new-files.ts'
import { isInsideProtectedFolder } from '../note-files/note-paths.ts'
import { isUnlocked } from '../workspace/is-unlocked.ts'

/** Empty texts stand for the defaults. */
export interface DailyNoteSettings {
  folder: string
  dateFormat: string
  templateFile: string
}

export type DailyNoteResult = IpcResult<{ path: string; created: boolean }>

const DEFAULT_TEMPLATE = '# {{date}}\n\n'
const FOLDER_LOCKED = 'Unlock the folder of your daily notes first.'
const DAY_PROTECTED = "This day's daily note is protected, and lists can't show what you add there."

async function readTemplate(fs: FsDriver, path: string | null): Promise<string> {
  try {
    if (path && (await fs.exists(path))) return await fs.readFile(path)
  } catch (error) {
    console.warn('[OpenDailyNoteService] template read failed:', error)
  }
  return DEFAULT_TEMPLATE
}

export const dailyNotesFolderOf = (vaultPath: string, folder: string): string =>
  `${forwardSlashPath(vaultPath)}/${dailyNotesFolderName(folder)}`

const SILENT_AFTER_MS = 3000
const answerLater = <Answer>(answer: Answer) =>
  new Promise<Answer>((resolve) => setTimeout(resolve, SILENT_AFTER_MS, answer))

/** The place of a day's note if neither it nor its folder is protected. */
export function dailyNotePlace(
  vaultPath: string,
  day: Date,
  settings: DailyNoteSettings,
): { name: string; folder: string; path: string } {
  const name = formatDailyNoteName(day, settings.dateFormat || DEFAULT_DAILY_NOTE_FORMAT)
  const folder = dailyNotesFolderOf(vaultPath, settings.folder)
  return { name, folder, path: `${folder}/${name}.md` }
}

export function dayAt(offset: number): Date {
  const day = new Date()
  day.setDate(day.getDate() + offset)
  return day
}

/** Returns the path that a day's note has or will get, which is another one if the note or its folder is protected. */
async function findPlace(
  fs: FsDriver,
  vault: string,
  path: string,
  isListed: (path: string) => boolean,
): Promise<{ path: string; isThere: boolean }> {
  const lockedPath = path + LOCKED_FILE_SUFFIX
  const listed = [path, lockedPath].find(isListed)
  // Another program may just have deleted it. But a silent disk must not keep it closed: words are waiting for it.
  const isThere = listed && (await Promise.race([fs.exists(listed), answerLater(true)]))
  if (isThere) return { path: listed, isThere }
  for (const known of [path, lockedPath]) if (await fs.exists(known)) return { path: known, isThere: true }
  const isProtected = await isInsideProtectedFolder(fs, vault, pathDirName(path))
  return { path: isProtected ? lockedPath : path, isThere: false }
}

export const OpenDailyNoteService = {
  /** Finds the note of a day, or makes it. With `isForLists`, a protected one is refused. */
  async call(
    db: RuntimeDatabase,
    fs: FsDriver,
    vaultPath: string,
    dayOffset: number,
    settings: DailyNoteSettings,
    date?: Date,
    isForLists = false,
    isListed: (path: string) => boolean = () => false,
  ): Promise<DailyNoteResult> {
    try {
      const vault = forwardSlashPath(vaultPath)
      const { name, folder, path: plainPath } = dailyNotePlace(vault, date ?? dayAt(dayOffset), settings)
      const { path, isThere } = await findPlace(fs, vault, plainPath, isListed)
      const present: DailyNoteResult = { success: true, path, created: false }
      if (isForLists && isLockedFilePath(path)) return { success: false, error: DAY_PROTECTED }
      if (isThere) return present
      if (!isUnlocked(path)) return { success: false, error: FOLDER_LOCKED }
      if (!(await fs.exists(folder))) await fs.mkdir(folder)
      const template = await readTemplate(fs, settings.templateFile && `${vault}/${settings.templateFile}`)
      const text = fillSimplePlaceholders(template, { title: name, date: name })
      // The note exists by now, because it was requested twice at once or a sync program has created it. It is opened
      // as it is.
      if (!(await createNoteFile(fs, path, text))) return present
      await indexNewNote(db, fs, { path, title: name }, text)
      return { success: true, path, created: true }
    } catch (error) {
      console.error('[OpenDailyNoteService] failed:', error)
      return { success: false, error: errorText(error), code: errorCode(error) }
    }
  },
}
