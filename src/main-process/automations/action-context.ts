import { existsSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import type { SqlRow, SqlValue } from '#shared/channels'
import type { WeeklyDigestReport } from '#shared/channels/digest.ts'
import { fillSimplePlaceholders } from '#shared/notes/index.ts'
import {
  dateFromToday,
  formatDailyNoteName,
  forwardSlashPath,
  isLockedFilePath,
  LOCKED_FILE_SUFFIX,
  noteBaseName,
  parseLocalDate,
  PROTECTED_FOLDER_MANIFEST_NAME,
  unlessTaken,
} from '#shared/paths/index.ts'
import type { IpcResult } from '#shared/result.ts'
import { getTransactionScope, type IndexDatabase } from '../database/index.ts'
import type { GetSetting } from '../settings/index.ts'
import type { Windows } from '../shell/windows.ts'
import { createLocalFileSystem, withLockedFileAccess } from '../vault/files/index.ts'
import { isPathInside } from '../vault/is-path-inside.ts'

interface DailyNoteOptions {
  /** Relative to the vault. */
  folder: string
  dateFormat: string
  template?: string
  /** Relative to the vault; its text takes the place of `template`. */
  templateFile?: string
}

type CreatedDailyNote = IpcResult<{ path: string; created: boolean }>

interface UntaggedNote {
  path: string
  title: string
  content: string
}

/** The functions that scheduled actions can use. */
export interface ActionContext {
  getVaultPath(): string | null
  getMainSetting: GetSetting
  createDailyNote(vault: string, dayOffset: number, options: DailyNoteOptions): Promise<CreatedDailyNote>
  generateWeeklyDigest(): Promise<WeeklyDigestReport>
  runAutoTagging(path: string, title: string, content: string): void
  getUntaggedNotes(): Promise<UntaggedNote[]>
  /** A click shows the main window and calls `clicked`. */
  sendNotification(title: string, body: string, clicked?: () => void): Promise<void>
  sendWhenReady: Windows['sendWhenReady']
}

export interface ActionContextOptions extends Pick<
  ActionContext,
  'getVaultPath' | 'generateWeeklyDigest' | 'sendNotification'
> {
  getSetting: GetSetting
  windows: Pick<Windows, 'sendWhenReady'>
  index: Pick<IndexDatabase, 'getDb' | 'upsertNote'>
  /** Reads the index beside the connection that writes. */
  query(sql: string, params?: SqlValue[]): Promise<SqlRow[]>
  indexNoteContent(path: string, title: string): void
}

const DEFAULT_TEMPLATE = '# {{date}}\n\n'
const MOST_UNTAGGED = 20
const UNTAGGED = `
  SELECT path, title FROM notes
  WHERE path > ? AND NOT EXISTS (SELECT 1 FROM auto_tags WHERE note_path = path AND confirmed IS NOT 0)
    AND path NOT IN (SELECT value FROM json_each(?))
  ORDER BY path LIMIT ${MOST_UNTAGGED}`

const files = createLocalFileSystem()

function isProtected(folder: string, vault: string): boolean {
  for (let current = folder; isPathInside(current, vault); current = dirname(current)) {
    if (existsSync(join(current, PROTECTED_FOLDER_MANIFEST_NAME))) return true
    if (current === dirname(current)) return false
  }
  return false
}

async function readTemplate(vault: string, { template, templateFile }: DailyNoteOptions): Promise<string> {
  const path = templateFile && join(vault, templateFile)
  if (path && existsSync(path)) {
    try {
      return await readFile(path, 'utf8')
    } catch (error) {
      console.warn('[dailyNotes] failed to read template file', error)
    }
  }
  return template || DEFAULT_TEMPLATE
}

export function createActionContext(options: ActionContextOptions): ActionContext {
  const { getVaultPath, getSetting, index, query, indexNoteContent } = options
  /** Paths of notes for which no tag may have been found, so that others get their turn. */
  const tried = new Set<string>()

  async function writeDailyNote(vault: string, dayOffset: number, given: DailyNoteOptions): Promise<CreatedDailyNote> {
    const name = formatDailyNoteName(parseLocalDate(dateFromToday(dayOffset)), given.dateFormat)
    const folder = resolve(vault, given.folder.replace(/^[\\/]+/, ''))
    if (!isPathInside(folder, vault)) throw new Error('Access denied: path is outside the vault')
    if (isProtected(folder, resolve(vault))) {
      const error = 'The daily notes folder is password protected. Choose a different folder in Settings.'
      return { success: false, error }
    }
    const path = forwardSlashPath(join(folder, `${name}.md`))
    const present = [path, path + LOCKED_FILE_SUFFIX].find((known) => existsSync(known))
    if (present) return { success: true, path: present, created: false }
    const text = fillSimplePlaceholders(await readTemplate(vault, given), { title: name, date: name })
    // A sync program may bring the note just now.
    const created = await unlessTaken(path, files.writeFileBytesNoReplace(path, new TextEncoder().encode(text)))
    return { success: true, path, created: created !== null }
  }

  async function addToIndex(path: string, vault: string): Promise<void> {
    const title = noteBaseName(path)
    const { birthtimeMs, mtimeMs } = statSync(path)
    const note = { path, title, created: Math.round(birthtimeMs), modified: Math.round(mtimeMs) }
    await getTransactionScope(index.getDb()).step(() => {
      // The user may have opened another vault meanwhile, whose index must not get the note.
      if (getVaultPath() === vault) index.upsertNote(note)
    })
    indexNoteContent(path, title)
  }

  return {
    getVaultPath,
    getMainSetting: getSetting,
    generateWeeklyDigest: options.generateWeeklyDigest,
    sendNotification: options.sendNotification,
    sendWhenReady: options.windows.sendWhenReady,

    async createDailyNote(vault, dayOffset, given) {
      try {
        const note = await withLockedFileAccess([vault], () => writeDailyNote(vault, dayOffset, given))
        // The index is updated after the file's lock is released, because the caller that uses the database may be
        // waiting for the file.
        if (note.success && note.created) await addToIndex(note.path, vault)
        return note
      } catch (error) {
        return { success: false, error: String(error) }
      }
    },

    // The index queue suggests tags for every note it takes in.
    runAutoTagging(path, title) {
      tried.add(path)
      indexNoteContent(path, title)
    },

    async getUntaggedNotes() {
      const found: UntaggedNote[] = []
      const skipped = JSON.stringify([...tried])
      for (let last = ''; found.length < MOST_UNTAGGED;) {
        const rows = (await query(UNTAGGED, [last, skipped])) as { path: string; title: string | null }[]
        if (rows.length === 0) break
        for (const { path, title } of rows) {
          last = path
          if (isLockedFilePath(path) || found.length === MOST_UNTAGGED) continue
          try {
            found.push({ path, title: title ?? '', content: await readFile(path, 'utf8') })
          } catch (error) {
            console.warn('[main] failed to read untagged note from disk', error)
          }
        }
      }
      return found
    },
  }
}
