import {
  dailyNotesFolderName,
  DEFAULT_DAILY_NOTE_FORMAT,
  formatDailyNoteName,
  forwardSlashPath,
} from '#shared/paths/index.ts'
import type { IpcResult } from '#shared/result.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'
import { errorText } from '#shared/result.ts'
import { createNoteFile, indexNewNote } from '../note-files/new-files.ts'

/** Empty texts stand for the defaults. */
export interface DailyNoteSettings {
  folder: string
  dateFormat: string
  templateFile: string
}

export type DailyNoteResult = IpcResult<{ path: string; created: boolean }>

const DEFAULT_TEMPLATE = '# {{date}}\n\n'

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

export const OpenDailyNoteService = {
  /** Finds the note of a day, or makes it. */
  async call(
    db: RuntimeDatabase,
    fs: FsDriver,
    vaultPath: string,
    dayOffset: number,
    settings: DailyNoteSettings,
    date?: Date,
  ): Promise<DailyNoteResult> {
    try {
      const day = new Date(date ?? Date.now())
      if (!date) day.setDate(day.getDate() + dayOffset)
      const vault = forwardSlashPath(vaultPath)
      const name = formatDailyNoteName(day, settings.dateFormat || DEFAULT_DAILY_NOTE_FORMAT)
      const folder = dailyNotesFolderOf(vault, settings.folder)
      const path = `${folder}/${name}.md`

      const present: DailyNoteResult = { success: true, path, created: false }
      if (await fs.exists(path)) return present
      if (!(await fs.exists(folder))) await fs.mkdir(folder)
      const template = await readTemplate(fs, settings.templateFile && `${vault}/${settings.templateFile}`)
      const text = template.replaceAll('{{date}}', name)
      // The note exists by now, because it was requested twice at once or a sync program has created it. It is opened
      // as it is.
      if (!(await createNoteFile(fs, path, text))) return present
      await indexNewNote(db, fs, { path, title: name }, text)
      return { success: true, path, created: true }
    } catch (error) {
      console.error('[OpenDailyNoteService] failed:', error)
      return { success: false, error: errorText(error) }
    }
  },
}
