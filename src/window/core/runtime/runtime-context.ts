import type { AppBridge } from '#shared/channels/index.ts'
import { NoteModel, type NoteInput } from '#shared/database/index.ts'
import { SyncSettingsStore, type SyncTypeToggles } from '#shared/sync/sync-settings-store.ts'
import { backlinkModel } from '../search/backlink-model.ts'
import { SearchModel } from '../search/search-model.ts'
import { CreateNoteFileService } from '../note-files/create-note-file-service.ts'
import { NoteFileService } from '../note-files/note-file-service.ts'
import { QuickCaptureFileService } from '../note-files/quick-capture-file-service.ts'
import { tagService } from '../tags/tag-service.ts'
import { findAppBridge } from './bridge.ts'
import { createRuntimeCrypto, type RuntimeCrypto } from './crypto.ts'
import { createRuntimeDatabase, type RuntimeDatabase } from './database.ts'
import { createFsDriver, type FsDriver } from './files.ts'
import { getRuntimeVaultDir } from './vault-dir.ts'
import { createVaultFsDriver } from './vault-fs-driver.ts'

/** Writes a note's text only when the file still holds the expected one. */
export type TaskMutation = AppBridge['runtimeTaskMutation']

export interface RuntimeAdapters {
  db: RuntimeDatabase
  fs: FsDriver
  crypto: RuntimeCrypto
  vaultDir(): string | null
  taskMutation: TaskMutation
}

/** All that a window's features need of its data, by subject. */
export type RuntimeContext = ReturnType<typeof createRuntimeContext>

export function createRuntimeContext(adapters: RuntimeAdapters) {
  const { db, fs, vaultDir } = adapters

  const preferences = {
    async index<Key extends string>(keys: readonly Key[]): Promise<Record<Key, string | null>> {
      const values = Object.fromEntries(keys.map((key) => [key, null])) as Record<Key, string | null>
      if (!keys.length) return values
      const sql = `SELECT key, value FROM preferences WHERE key IN (${keys.map(() => '?').join(',')})`
      for (const { key, value } of await db.query<{ key: Key; value: string | null }>(sql, [...keys]))
        values[key] = value
      return values
    },
    async show(key: string): Promise<string | null> {
      const [row] = await db.query<{ value: string | null }>('SELECT value FROM preferences WHERE key = ?', [key])
      return row?.value ?? null
    },
    async update(key: string, value: string | null): Promise<true> {
      await db.run('INSERT OR REPLACE INTO preferences (key, value) VALUES (?, ?)', [key, value])
      return true
    },
  }
  const syncPreferences = { getPreference: preferences.show, setPreference: preferences.update }

  return {
    adapters,
    preferences,
    vaults: { show: vaultDir },
    quickCaptures: {
      index: () => QuickCaptureFileService.list(db),
      async create(title: string, content: string) {
        // Capture windows may ask before the main window has opened its vault.
        const vault = vaultDir() ?? (await preferences.show('vaultPath')) ?? (await preferences.show('vault_path'))
        return QuickCaptureFileService.create(db, fs, vault, title, content)
      },
      append: (path: string, text: string) => QuickCaptureFileService.append(db, fs, path, text),
    },
    noteFiles: {
      show: (path: string) => NoteFileService.read(fs, path),
      update: (path: string, text: string) => NoteFileService.write(db, fs, path, text, { index: true }),
      create: (vaultPath: string, title: string, content: string, isQuickCapture: boolean, location?: string) =>
        CreateNoteFileService.call(db, fs, {
          vaultPath,
          title,
          content,
          isQuickCapture,
          defaultLocation: location === 'inbox' ? 'inbox' : 'root',
        }),
    },
    notes: {
      getAll: () => NoteModel.all(db),
      get: (path: string) => NoteModel.find(db, path),
      async bulkUpsert(records: readonly NoteInput[]): Promise<true> {
        for (const record of records) await NoteModel.upsert(db, record)
        return true
      },
      deleteNote: (path: string) => NoteModel.destroy(db, path),
    },
    searchIndexes: {
      remove: (path: string) => SearchModel.removeFromIndex(db, path),
      forceReindex: (options?: { isSameVault: boolean }) => SearchModel.forceReindex(db, options),
    },
    backlinkIndexes: { removeBacklinksForNote: (path: string) => backlinkModel.removeBacklinksForNote(db, path) },
    manualTags: { removeTagsForNote: (path: string) => tagService.removeTagsForNote(db, path) },
    syncTypeToggles: {
      getTypeToggles: () => SyncSettingsStore.loadTypeToggles(syncPreferences),
      setTypeToggles: (changed: Partial<SyncTypeToggles>) =>
        SyncSettingsStore.saveTypeToggles(syncPreferences, changed),
    },
    syncExcludedFolders: {
      getExcludedFolders: () => SyncSettingsStore.loadExcludedFolders(syncPreferences),
      setExcludedFolders: (text: string) => SyncSettingsStore.saveExcludedFolders(syncPreferences, text),
    },
  }
}

const taskMutation: TaskMutation = async (request) => {
  const mutate = findAppBridge()?.runtimeTaskMutation
  if (!mutate) throw new Error('Native task editing is unavailable.')
  return mutate(request)
}

let shared: RuntimeContext | undefined

/** The window's one context. */
export function getRuntime(): RuntimeContext {
  shared ??= createRuntimeContext({
    db: createRuntimeDatabase(),
    fs: createVaultFsDriver(createFsDriver()),
    crypto: createRuntimeCrypto(),
    vaultDir: getRuntimeVaultDir,
    taskMutation,
  })
  return shared
}
