import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'
import { noteRecords, type NoteRecord } from '../note-files/note-records.ts'
import { findNote } from '../workspace/note-list.ts'
import { OpenDailyNoteService, type DailyNoteResult, type DailyNoteSettings } from './open-daily-note-service.ts'

/** What the daily note needs of the workspace store. */
export interface DailyNoteWorkspace {
  getState(): {
    vaultPath: string | null
    notes: readonly NoteRecord[]
    tabs: readonly { id: string; path: string | null }[]
    addNote(record: NoteRecord): void
    setActiveTab(tabId: string): void
  }
}

export interface OpenDailyNoteRequest {
  settings: DailyNoteSettings
  vaultPath?: string | null
  dateOffset?: number
  date?: Date
  /** For what has to show in lists afterwards. These know nothing of protected notes. */
  isForLists?: boolean
  /** Shows the note, in its tab or through `openNote`. */
  open?: boolean
  openNote?(path: string): void
  /** Whether the user has gone elsewhere since. Then nothing is shown. */
  hasUserLeft?(): boolean
}

export async function openDailyNoteInWorkspace(
  db: RuntimeDatabase,
  fs: FsDriver,
  workspace: DailyNoteWorkspace,
  request: OpenDailyNoteRequest,
): Promise<DailyNoteResult> {
  const startingVault = workspace.getState().vaultPath
  const vault = request.vaultPath ?? startingVault
  if (!vault) return { success: false, error: 'No vault selected' }
  const { dateOffset = 0, settings, date, isForLists } = request
  const isListed = (path: string) => Boolean(request.open) && Boolean(findNote(workspace.getState().notes, path))
  const result = await OpenDailyNoteService.call(db, fs, vault, dateOffset, settings, date, isForLists, isListed)
  if (!result.success) return result

  const state = workspace.getState()
  // The note belongs to the vault that was left meanwhile.
  if (state.vaultPath !== startingVault)
    return { success: false, error: 'Workspace changed while opening the daily note' }
  if (result.created) state.addNote(noteRecords.fromPath(result.path))
  if (request.open && !request.hasUserLeft?.()) {
    const tab = state.tabs.find(({ path }) => path === result.path)
    if (tab) state.setActiveTab(tab.id)
    else request.openNote?.(result.path)
  }
  return result
}
