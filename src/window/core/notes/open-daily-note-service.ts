import { NoteModel } from '#shared/database/index.ts'
import {
  dailyNotesFolderName,
  DEFAULT_DAILY_NOTE_FORMAT,
  formatDailyNoteName,
  forwardSlashPath,
} from '#shared/paths/index.ts'
import type { IpcResult } from '#shared/result.ts'
import { SearchModel } from '../search/search-model.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'
import { errorText } from '#shared/result.ts'
import { createInTurn } from '../note-files/free-path.ts'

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

      // Asked for twice at once, it must not be written again over the first words.
      const text = await createInTurn(async () => {
        if (await fs.exists(path)) return null
        if (!(await fs.exists(folder))) await fs.mkdir(folder)
        const template = await readTemplate(fs, settings.templateFile && `${vault}/${settings.templateFile}`)
        const content = template.replaceAll('{{date}}', name)
        await fs.writeFile(path, content)
        return content
      })
      if (text === null) return { success: true, path, created: false }

      const { created, modified } = await fs.stat(path)
      await NoteModel.upsert(db, { path, title: name, created: +created, modified: +modified })
      await SearchModel.replaceContent(db, path, name, text)
      return { success: true, path, created: true }
    } catch (error) {
      console.error('[OpenDailyNoteService] failed:', error)
      return { success: false, error: errorText(error) }
    }
  },
}
