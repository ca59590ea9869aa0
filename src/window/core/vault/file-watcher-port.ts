import type { AppBridge, FileInfo, SqlValue } from '#shared/channels/index.ts'
import type { ScannedEntry } from '#shared/channels/watcher.ts'
import type { NoteRow } from '#shared/database/index.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { getRuntime } from '../context/runtime-context.ts'
import { scanVaultOnce } from './scan-vault.ts'

/** What the window needs of a note's row to compare it with the file. */
export type KnownRow = Pick<
  NoteRow,
  'path' | 'title' | 'created' | 'modified' | 'quick_capture' | 'lifecycle_override' | 'indexed_modified' | 'activated'
>

/** Times in milliseconds. */
export interface NoteUpsert {
  path: string
  title: string
  created: number
  modified: number
}

type WatcherEvents = Pick<
  AppBridge,
  'onFileWatchError' | 'onFileAdded' | 'onFileChanged' | 'onFileDeleted' | 'onFileRenamed' | 'onIndexingComplete'
>

export interface FileWatcherPort {
  native?: Partial<WatcherEvents> & {
    isAvailable?(): boolean
    startWatching?(vaultPath: string): Promise<boolean>
    stopWatching?(): Promise<unknown>
  }
  notes?: {
    getAll?(): Promise<KnownRow[]>
    find?(path: string): Promise<KnownRow | null>
    /** Many at once, in any order; a copied folder brings thousands. */
    findAll?(paths: readonly string[]): Promise<KnownRow[]>
    bulkUpsert?(records: NoteUpsert[]): Promise<unknown>
    delete?(path: string): Promise<unknown>
  }
  fs?: {
    /** Null when there is nothing, or only a link. */
    inspectFile?(path: string): Promise<FileInfo | null>
    scanVault?(vaultPath: string): Promise<ScannedEntry[]>
  }
  indexes?: {
    indexNoteContent?(path: string, title: string, content: string): Promise<unknown>
    /** Many at once; the first listing of a vault brings all its notes. */
    indexNotes?(notes: readonly { path: string; title: string }[]): Promise<unknown>
    removeSearchIndex?(path: string): Promise<unknown>
    removeBacklinksForNote?(path: string): Promise<unknown>
    removeTagsForNote?(path: string): Promise<unknown>
    removeEmbeddings?(path: string): Promise<unknown>
  }
}

const COLUMNS = 'path, title, created, modified, quick_capture, lifecycle_override, indexed_modified, activated'
const PATHS_PER_QUERY = 500
/** Reading the rows of a large vault at once would hold up the main process. */
const ROWS_PER_QUERY = 2000

/** Returns the rows as a single text, since passing them on one by one takes four times as long as reading them. */
const NEXT_ROWS = `
  SELECT max(id) AS last, json_group_array(json_array(${COLUMNS})) AS rows
  FROM (SELECT rowid AS id, ${COLUMNS} FROM notes WHERE rowid > ? ORDER BY rowid LIMIT ${ROWS_PER_QUERY})`

async function getAll(): Promise<KnownRow[]> {
  const { db } = getRuntime().adapters
  const after = async (id: number) => (await db.query<{ last: number | null; rows: string }>(NEXT_ROWS, [id]))[0]
  const rows: KnownRow[] = []
  for (let some = await after(0); some?.last;) {
    // The next ones are read while these are taken in.
    const next = after(some.last)
    for (const [
      path,
      title,
      created,
      modified,
      quick_capture,
      lifecycle_override,
      indexed_modified,
      activated,
    ] of JSON.parse(some.rows)) {
      rows.push({
        path,
        title,
        created,
        modified,
        quick_capture,
        lifecycle_override,
        indexed_modified,
        activated,
      })
    }
    some = await next
  }
  return rows
}

async function findAll(paths: readonly string[]): Promise<KnownRow[]> {
  const { db } = getRuntime().adapters
  const rows: KnownRow[] = []
  for (let at = 0; at < paths.length; at += PATHS_PER_QUERY) {
    const some: SqlValue[] = paths.slice(at, at + PATHS_PER_QUERY)
    rows.push(
      ...(await db.query<KnownRow>(
        `SELECT ${COLUMNS} FROM notes WHERE path IN (${some.map(() => '?').join(',')})`,
        some,
      )),
    )
  }
  return rows
}

async function inspectFile(path: string): Promise<FileInfo | null> {
  const { fs } = getRuntime().adapters
  if (!(await fs.exists(path))) return null
  try {
    const info = await fs.stat(path)
    return info.isSymbolicLink ? null : info
  } catch (error) {
    if (!(await fs.exists(path))) return null
    throw error
  }
}

export function getFileWatcherPort(): FileWatcherPort {
  const registered = getPlatformPort<FileWatcherPort>('fileWatcher')
  if (registered) return registered
  const { notes, searchIndexes, backlinkIndexes, manualTags } = getRuntime()
  const bridge = findAppBridge()
  return {
    native: {
      isAvailable: () => findAppBridge() !== undefined,
      startWatching: bridge?.startWatching,
      stopWatching: bridge?.stopWatching,
      onFileWatchError: bridge?.onFileWatchError,
      onFileAdded: bridge?.onFileAdded,
      onFileChanged: bridge?.onFileChanged,
      onFileDeleted: bridge?.onFileDeleted,
      onFileRenamed: bridge?.onFileRenamed,
      onIndexingComplete: bridge?.onIndexingComplete,
    },
    notes: {
      getAll,
      find: notes.get,
      findAll,
      async bulkUpsert(records) {
        const refresh = findAppBridge()?.refreshNoteRecords
        if (!refresh) throw new Error('note-refresh-unavailable')
        await refresh(records)
      },
      delete: notes.deleteNote,
    },
    fs: { inspectFile, scanVault: bridge?.scanVault && scanVaultOnce },
    indexes: {
      indexNoteContent: bridge?.indexNoteContent,
      indexNotes: bridge?.indexNotes,
      removeSearchIndex: searchIndexes.remove,
      removeBacklinksForNote: backlinkIndexes.removeBacklinksForNote,
      removeTagsForNote: manualTags.removeTagsForNote,
      removeEmbeddings: bridge?.removeEmbeddings,
    },
  }
}
