import type { FileInfo } from '#shared/channels/index.ts'
import type { ScannedEntry } from '#shared/channels/watcher.ts'
import { resolvePort, type PortOptions } from '../platform/platform-ports.ts'
import { bindPort } from '../platform/bind-port.ts'
import { getFileWatcherPort, type FileWatcherPort, type KnownRow, type NoteUpsert } from './file-watcher-port.ts'

type Native = NonNullable<FileWatcherPort['native']>
type EventName = Extract<keyof Native, `on${string}`>

/** A request with more notes would delay all others. */
const NOTES_PER_REQUEST = 500

const subscribe =
  <Name extends EventName>(name: Name) =>
  (port: FileWatcherPort, handler: Parameters<NonNullable<Native[Name]>>[0]): (() => void) => {
    const on = port.native?.[name] as ((handler: unknown) => () => void) | undefined
    return on?.(handler) ?? (() => {})
  }

/** What the port can do, with a neutral answer for what it can't. */
const vaultIndexAdapter = {
  isAvailable: (port: FileWatcherPort): boolean => port.native?.isAvailable?.() ?? false,
  getAllNotes: async (port: FileWatcherPort): Promise<KnownRow[]> => (await port.notes?.getAll?.()) ?? [],
  findNote: async (port: FileWatcherPort, path: string): Promise<KnownRow | null> =>
    (await port.notes?.find?.(path)) ?? null,
  async findNotes(port: FileWatcherPort, paths: readonly string[]): Promise<KnownRow[]> {
    if (port.notes?.findAll) return port.notes.findAll(paths)
    const rows = await Promise.all(paths.map((path) => vaultIndexAdapter.findNote(port, path)))
    return rows.filter((row) => row !== null)
  },
  async bulkUpsertNotes(port: FileWatcherPort, records: readonly NoteUpsert[]): Promise<void> {
    for (let at = 0; at < records.length; at += NOTES_PER_REQUEST) {
      await port.notes?.bulkUpsert?.(records.slice(at, at + NOTES_PER_REQUEST))
    }
  },
  deleteNote: async (port: FileWatcherPort, path: string): Promise<void> => void (await port.notes?.delete?.(path)),
  async inspectFile(port: FileWatcherPort, path: string): Promise<FileInfo | null> {
    if (!port.fs?.inspectFile) throw new Error('file-inspection-unavailable')
    return port.fs.inspectFile(path)
  },
  scanVault: async (port: FileWatcherPort, vaultPath: string): Promise<ScannedEntry[]> =>
    (await port.fs?.scanVault?.(vaultPath)) ?? [],
  indexNoteContent: async (port: FileWatcherPort, path: string, title: string, content: string): Promise<void> =>
    void (await port.indexes?.indexNoteContent?.(path, title, content)),
  async indexNotes(port: FileWatcherPort, notes: readonly { path: string; title: string }[]): Promise<void> {
    for (let at = 0; at < notes.length; at += NOTES_PER_REQUEST) {
      await port.indexes?.indexNotes?.(notes.slice(at, at + NOTES_PER_REQUEST))
    }
  },
  async removeNoteMetadata(port: FileWatcherPort, path: string): Promise<void> {
    await port.notes?.delete?.(path)
    await port.indexes?.removeSearchIndex?.(path)
    await port.indexes?.removeBacklinksForNote?.(path)
    await port.indexes?.removeTagsForNote?.(path)
    await port.indexes?.removeEmbeddings?.(path)
  },
  async startWatching(port: FileWatcherPort, vaultPath: string): Promise<void> {
    if ((await port.native?.startWatching?.(vaultPath)) === false) throw new Error('file_watcher_unavailable')
  },
  stopWatching: async (port: FileWatcherPort): Promise<void> => void (await port.native?.stopWatching?.()),
  onFileWatchError: subscribe('onFileWatchError'),
  onFileAdded: subscribe('onFileAdded'),
  onFileChanged: subscribe('onFileChanged'),
  onFileDeleted: subscribe('onFileDeleted'),
  onFileRenamed: subscribe('onFileRenamed'),
  onIndexingComplete: subscribe('onIndexingComplete'),
}

export const createVaultFileEvents = (options: Pick<PortOptions<FileWatcherPort>, 'adapter' | 'getAdapter'> = {}) =>
  bindPort(vaultIndexAdapter, () => resolvePort(options, getFileWatcherPort))

export type VaultFileEvents = ReturnType<typeof createVaultFileEvents>

export const vaultFileEvents = createVaultFileEvents()
