import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { forwardSlashPath, pathBaseName } from '#shared/paths/index.ts'
import type { LocalFileChange } from '#shared/sync/service/index.ts'
import { parseSyncedSettings, SYNCED_SETTINGS_KEY, type SettingsStore } from '../../settings/index.ts'
import { getTransactionScope } from '../../database/index.ts'
import type { Context } from '../../start/context.ts'
import type { SyncRunResult } from '../run/types.ts'
import type { SyncBindings } from './sync-bindings.ts'

interface Given extends Pick<Context, 'getMainPage' | 'getVaultPath' | 'index' | 'indexing' | 'pages'> {
  settings: Pick<SettingsStore, 'applySyncedSettings' | 'portableSettingsSnapshot'>
  bindings: Pick<SyncBindings, 'currentBinding'>
}

/** Tells the index and the windows what a run has changed in the open vault; the watcher says nothing of it. */
export function createRunFollower({ getMainPage, getVaultPath, index, indexing, pages, settings, bindings }: Given) {
  async function followChange(vault: string, { path, oldPath, action }: LocalFileChange): Promise<void> {
    const absolute = (syncPath: string) => forwardSlashPath(join(vault, syncPath))
    const changed = absolute(path)
    const page = getMainPage()
    if (action === 'renamed' && oldPath) {
      const old = absolute(oldPath)
      await index.moveNotePaths(old, changed)
      page?.send('file-renamed', { oldPath: old, newPath: changed })
    } else if (action === 'deleted') {
      await indexing
        .purgeNoteMetadata(changed)
        .catch((error) => console.error('[sync] failed to retire metadata for a remotely deleted file', error))
      page?.send('file-deleted', { path: changed })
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
      })
    }
  }

  async function followState(): Promise<void> {
    pages.broadcast('action-items-changed', { notePath: '' })
    const synced = parseSyncedSettings(settings, index.getPreference(SYNCED_SETTINGS_KEY))
    if (synced && (await settings.applySyncedSettings(synced.settings))) pages.broadcast('settings-synced')
  }

  return async (
    localPath: string,
    { localFileChanges, stateSync }: Pick<SyncRunResult, 'localFileChanges' | 'stateSync'>,
  ): Promise<void> => {
    // The windows know the folder by the name under which it was opened.
    const vault = getVaultPath()
    if (!vault || (await bindings.currentBinding())?.localPath !== localPath) return
    const folderMoves = new Map<string, { oldPath: string; newPath: string }>()
    for (const change of localFileChanges) {
      await followChange(vault, change)
      if (change.folderMove) folderMoves.set(JSON.stringify(change.folderMove), change.folderMove)
    }
    for (const { oldPath, newPath } of folderMoves.values()) {
      const [from, to] = [oldPath, newPath].map((path) => forwardSlashPath(join(vault, path))) as [string, string]
      await index.moveNotePaths(from, to)
      getMainPage()?.send('file-renamed', { oldPath: from, newPath: to })
    }
    if (localFileChanges.some(({ action }) => action !== 'deleted'))
      await getTransactionScope(index.getDb()).step(index.backfillBuckets)
    if (stateSync?.applied) await followState()
  }
}
