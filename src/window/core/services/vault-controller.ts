import { forwardSlashPath, isMarkdownNotePath, noteBaseName } from '#shared/paths/index.ts'
import { getRuntime, setRuntimeVaultDir, shell, watchVault } from '#core/runtime/index.ts'
import { noTabs, moveTabs } from '#core/stores/tabs.ts'
import { useVault } from '#core/stores/vault-store.ts'
import { lastVault, setTabs, useWorkspace } from '#core/stores/workspace-store.ts'
import { say } from '#core/ui/index.ts'
import { FileIndex, type VaultFile } from './file-index.ts'
import { indexVault } from './index-vault.ts'
import { openEditors } from './open-editors.ts'

type Listener = (path: string) => void

const changeListeners = new Set<Listener>()

/** Calls back when the file of a note was written, also by another program. */
export function onNoteChanged(listener: Listener): () => void {
  changeListeners.add(listener)
  return () => changeListeners.delete(listener)
}

const asFile = (entry: { name: string; path: string; isDirectory: boolean; modified: Date }): VaultFile => ({
  name: entry.name,
  path: forwardSlashPath(entry.path),
  isDirectory: entry.isDirectory,
  modified: +entry.modified,
})

let stopWatching = () => {}
let frame = 0

/** Many files change at once when a folder is copied or a branch changes: the tree is drawn once for all. */
export function indexChanged() {
  frame ||= requestAnimationFrame(() => {
    frame = 0
    useVault.setState((state) => ({ version: state.version + 1 }))
  })
}

const indexNote = (path: string, title: string) => shell.indexNoteContent(path, title, '')
const indexFailed = (error: unknown) => console.warn('[Vault] index failed:', error)

/** What was written outside is found by its new words, and shown where it is open. */
function fileWritten(path: string) {
  for (const listener of changeListeners) listener(path)
  if (!isMarkdownNotePath(path)) return
  shell
    .refreshNoteRecords([{ path }])
    .then(() => indexNote(path, noteBaseName(path)))
    .catch(indexFailed)
}

async function load(path: string) {
  stopWatching()
  setRuntimeVaultDir(path)
  useVault.setState({ status: 'loading', path, index: null })
  try {
    const started = performance.now()
    const files = await getRuntime().adapters.fs.scanDir(path)
    if (useVault.getState().path !== path) return
    const found = files.map(asFile)
    const index = new FileIndex(path, found)
    useVault.setState((state) => ({ status: 'ready', index, version: state.version + 1 }))
    console.info(`[Vault] ${files.length} entries in ${Math.round(performance.now() - started)} ms`)
    const ports = { db: getRuntime().adapters.db, refreshNoteRecords: shell.refreshNoteRecords, indexNote }
    indexVault(ports, found, () => useVault.getState().path === path).catch(indexFailed)
  } catch (error) {
    console.error('[Vault] scan failed:', error)
    useVault.setState({ status: 'failed' })
    return
  }
  stopWatching = watchVault(path, {
    added(entry) {
      useVault.getState().index?.add(asFile(entry))
      indexChanged()
      // Many programs replace a file instead of writing into it.
      if (!entry.isDirectory) fileWritten(forwardSlashPath(entry.path))
    },
    changed(entry) {
      useVault.getState().index?.add(asFile(entry))
      if (!entry.isDirectory) fileWritten(forwardSlashPath(entry.path))
    },
    deleted(path) {
      useVault.getState().index?.remove(forwardSlashPath(path))
      indexChanged()
    },
    renamed(oldPath, newPath) {
      const [from, to] = [forwardSlashPath(oldPath), forwardSlashPath(newPath)]
      useVault.getState().index?.rename(from, to)
      openEditors.rename(from, to)
      setTabs((tabs) => moveTabs(tabs, from, to))
      indexChanged()
    },
    failed: () => say('warning', 'Changes made outside Yorv are not noticed right now'),
  })
}

/** Opens the folder that was open last; the window shows it before the main process has confirmed it. */
export async function startVault() {
  if (lastVault) useVault.setState({ path: lastVault, status: 'loading' })
  try {
    const stored = await getRuntime().preferences.show('vaultPath')
    const path = stored && forwardSlashPath(stored)
    if (path !== lastVault && lastVault) setTabs(() => noTabs)
    if (path) await load(path)
    else useVault.setState({ status: 'none', path: null })
  } catch (error) {
    console.error('[Vault] start failed:', error)
    useVault.setState({ status: 'failed' })
  }
}

export async function chooseVault() {
  try {
    const chosen = await shell.selectFolder()
    if (!chosen) return
    const path = forwardSlashPath(chosen)
    if (path === useVault.getState().path) return
    // The last text belongs to the old folder: without it on the disk, that folder stays open.
    if ((await openEditors.flush()).length) return void say('error', 'Some notes could not be saved, so the folder stays open')
    setTabs(() => noTabs)
    useWorkspace.setState({ expanded: new Set() })
    await getRuntime().preferences.update('vaultPath', path)
    await load(path)
  } catch (error) {
    console.error('[Vault] switch failed:', error)
    say('error', 'Could not open the folder')
  }
}

export const reloadVault = () => {
  const { path } = useVault.getState()
  return path ? load(path) : startVault()
}
