import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { forwardSlashPath, otherFormPath, pathBaseName } from '#shared/paths/index.ts'
import { movedIntoProtection } from '#shared/sync/moved-into-protection.ts'
import type { LocalFileChange } from '#shared/sync/service/index.ts'
import { parseSyncedSettings, SYNCED_SETTINGS_KEY, type SettingsStore } from '../../settings/index.ts'
import { getTransactionScope } from '../../database/index.ts'
import type { Context } from '../context.ts'
import type { SyncRunResult } from '../run/types.ts'
import type { SyncBindings } from './sync-bindings.ts'

interface Given extends Pick<Context, 'getMainPage' | 'getVaultPath' | 'index' | 'indexing' | 'pages'> {
  settings: Pick<SettingsStore, 'applySyncedSettings' | 'portableSettingsSnapshot'>
  bindings: Pick<SyncBindings, 'currentBinding'>
}

/** Reports to the index and the windows what a run has changed in the open vault; the watcher says nothing of it. */
export function createRunFollower({ getMainPage, getVaultPath, index, indexing, pages, settings, bindings }: Given) {
  const inVault = (vault: string, path: string) => forwardSlashPath(join(vault, path))

  async function followRename(
    vault: string,
    move: { oldPath: string; newPath: string },
    isSynced: boolean,
  ): Promise<void> {
    const [oldPath, newPath] = [inVault(vault, move.oldPath), inVault(vault, move.newPath)]
    await index.moveNotePaths(oldPath, newPath)
    getMainPage()?.send('file-renamed', { oldPath, newPath, isSynced })
  }

  /** The files of a moved folder go with it: one by one they would take seconds. */
  async function followRenames(vault: string, changes: readonly LocalFileChange[], isSynced: boolean): Promise<void> {
    for (const { path, oldPath, folderMove } of changes)
      if (oldPath && !folderMove) await followRename(vault, { oldPath, newPath: path }, isSynced)
    const folders = new Map(changes.flatMap(({ folderMove }) => (folderMove ? [[folderMove.oldPath, folderMove]] : [])))
    // A folder may have left the one around it before that one moved.
    for (const move of [...folders.values()].sort((a, b) => b.oldPath.length - a.oldPath.length))
      await followRename(vault, move, isSynced)
  }

  async function followChange(vault: string, { path, action }: LocalFileChange, isSynced: boolean): Promise<void> {
    const changed = inVault(vault, path)
    const page = getMainPage()
    if (action === 'deleted') {
      await indexing
        .purgeNoteMetadata(changed)
        .catch((error) => console.error('[sync] failed to retire metadata for a remotely deleted file', error))
      page?.send('file-deleted', { path: changed, isSynced })
    } else {
      const found = await stat(changed).catch(() => null)
      if (!found) return
      page?.send(action === 'added' ? 'file-added' : 'file-changed', {
        name: pathBaseName(changed),
        path: changed,
        isDirectory: false,
        modified: found.mtime,
        created: found.birthtime,
        size: found.size,
        isSynced,
      })
    }
  }

  async function followState(): Promise<void> {
    pages.broadcast('action-items-changed', { notePath: '' })
    const synced = parseSyncedSettings(settings, index.getPreference(SYNCED_SETTINGS_KEY))
    if (synced && (await settings.applySyncedSettings(synced.settings))) pages.broadcast('settings-synced')
  }

  /** What the index knows of notes that another device moved into protected folders goes there, and their words go. */
  async function followProtected(vault: string, changes: readonly LocalFileChange[]): Promise<void> {
    const pathsOf = (wanted: LocalFileChange['action']) =>
      changes.flatMap(({ path, action }) => (action === wanted ? path : []))
    const added = new Set(pathsOf('added'))
    const moved = movedIntoProtection(pathsOf('deleted'), added)
    // Only new words are left in the readable file.
    for (const { path, action, source } of changes) {
      const locked = otherFormPath(path)
      if (source === 'new_words' || (action === 'changed' && added.has(locked))) moved.set(path, locked)
    }
    await Promise.all(Array.from(moved, ([from, to]) => index.protectNote(inVault(vault, from), inVault(vault, to))))
  }

  return async (
    localPath: string,
    { localFileChanges, stateSync }: Pick<SyncRunResult, 'localFileChanges' | 'stateSync'>,
    /** Otherwise another run has to make up for what failed. */
    isDone: boolean,
  ): Promise<void> => {
    // The windows know the folder by the name under which it was opened.
    const vault = getVaultPath()
    if (!vault || (await bindings.currentBinding())?.localPath !== localPath) return
    await followRenames(vault, localFileChanges, isDone)
    await followProtected(vault, localFileChanges)
    for (const change of localFileChanges) if (change.action !== 'renamed') await followChange(vault, change, isDone)
    if (localFileChanges.some(({ action }) => action !== 'deleted'))
      await getTransactionScope(index.getDb()).step(index.backfillBuckets)
    if (stateSync?.applied) await followState()
  }
}
