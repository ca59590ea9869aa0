import { NoteModel, type NoteInput } from '#shared/database/index.ts'
import { SyncSettingsStore, type SyncTypeToggles } from '#shared/sync/sync-settings-store.ts'
import { CreateNoteFileService } from '../note-files/create-note-file-service.ts'
import { NoteFileService } from '../note-files/note-file-service.ts'
import { QuickCaptureFileService } from '../note-files/quick-capture-file-service.ts'
import { rewriteNote } from '../note-files/rewrite-note.ts'
import { getRuntimeAdapters, type RuntimeAdapters } from '../runtime/adapters.ts'
import { createPreferences } from '../runtime/preferences.ts'
import { backlinkModel } from '../search/backlink-model.ts'
import { SearchModel } from '../search/search-model.ts'
import { tagService } from '../tags/tag-service.ts'

/** The data functions for the features of a window, by subject. */
export type RuntimeContext = ReturnType<typeof createRuntimeContext>

function createRuntimeContext(adapters: RuntimeAdapters) {
  const { db, fs, vaultDir } = adapters

  const preferences = createPreferences(db)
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
      append: (path: string, text: string) => QuickCaptureFileService.append(path, text),
    },
    noteFiles: {
      show: (path: string) => NoteFileService.read(fs, path),
      update: (path: string, text: string) => rewriteNote(path, () => text),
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
      forceReindex: () => SearchModel.forceReindex(db),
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

let shared: RuntimeContext | undefined

/** The window's one context. */
export function getRuntime(): RuntimeContext {
  shared ??= createRuntimeContext(getRuntimeAdapters())
  return shared
}
