import { appStore, bookmarksController, findNote } from '#core/workspace/index.ts'
import { localTextStorage, shellController } from '#core/platform/index.ts'
import { chooseBucket, notesController } from '#core/notes/index.ts'
import { vaultFileEvents } from '#core/vault/index.ts'
import { pathAfterMove } from '#shared/paths/index.ts'
import { FILE_COMMANDS } from '../note-actions.ts'
import { askForProtection, lockItem, protectionOf } from '../protected-items/protected-item-layer.tsx'
import { useShell } from '../shell-store.ts'
import { readFolderIcons, renameFolderIcons, writeFolderIcons } from './folder-icons.ts'
import { clearSelection, editName, sidebarStore } from './sidebar-store.ts'
import { createFolder, createFolderWith, createNote, deleteEntries, deleteEntry, moveEntries } from './tree-actions.ts'

const split = (path: string, orientation: 'horizontal' | 'vertical') =>
  notesController.openInSplit(path, 'read', orientation, 'sidebar')

/** Asks for the password first if the folder is locked. */
const whenOpen = (create: (folder: string) => unknown) => (path: string) =>
  protectionOf(path) === 'locked' ? void askForProtection('access', path) : create(path)

const COMMANDS: Record<string, (path: string) => unknown> = {
  ...FILE_COMMANDS,
  'new-note': whenOpen(createNote),
  'new-folder': whenOpen(createFolder),
  'change-folder-icon': (iconFolder) => sidebarStore.setState({ iconFolder }),
  'open-protected': (path) => askForProtection('access', path),
  'lock-protected': lockItem,
  'remove-protection': (path) => askForProtection('remove', path),
  'protect-path': (path) => askForProtection('protect', path),
  'open-new-tab': (path) => notesController.open(path, 'read', true, 'sidebar'),
  'split-right': (path) => split(path, 'horizontal'),
  'split-down': (path) => split(path, 'vertical'),
  'move-to-active': (path) => chooseBucket(path, 'active'),
  'move-to-idle': (path) => chooseBucket(path, 'idle'),
  rename: (path) => editName(path),
  delete: deleteEntry,
}

async function bookmarkEntries(paths: readonly string[]): Promise<void> {
  for (const path of paths) {
    const { notes, bookmarks } = appStore.getState()
    const note = findNote(notes, path)
    if (note && !note.isDirectory && !bookmarks.includes(path)) await bookmarksController.toggle(path)
  }
}

const MOVE = 'move-to:'

async function runForOne(command: string, path: string): Promise<void> {
  if (command.startsWith(MOVE)) await moveEntries([path], command.slice(MOVE.length))
  else await COMMANDS[command]?.(path)
}

async function runForMany(command: string, paths: readonly string[]): Promise<void> {
  if (!appStore.getState().vaultPath) return
  if (command === 'delete') await deleteEntries(paths)
  else if (command === 'bookmark') await bookmarkEntries(paths)
  else if (command === 'new-folder-with-selection') await createFolderWith(paths)
  else if (command.startsWith(MOVE)) await moveEntries(paths, command.slice(MOVE.length))
  clearSelection()
}

/** Updates the paths in the sidebar's state after an entry was renamed or moved. */
function followRename({ oldPath, newPath }: { oldPath: string; newPath: string }): void {
  const stored = readFolderIcons(localTextStorage)
  const folderIcons = renameFolderIcons(stored, oldPath, newPath)
  sidebarStore.setState({ folderIcons })
  if (folderIcons !== stored) writeFolderIcons(localTextStorage, folderIcons)
  const follow = (path: string) => pathAfterMove(path, oldPath, newPath)
  useShell.setState(({ expanded }) => ({ expanded: new Set([...expanded].map(follow)) }))
  sidebarStore.setState(({ reached, anchor, selected }) => ({
    reached: reached && follow(reached),
    anchor: anchor && follow(anchor),
    selected: new Set([...selected].map(follow)),
  }))
}

/** Runs the commands that the main process sends from the tree's context menus. Returns a function that stops it. */
export function followTreeMenus(): () => void {
  const failed = (error: unknown) => console.error('[sidebar] command failed:', error)
  const removers = [
    // A command without a path comes from the application menu and is handled elsewhere.
    shellController.onContextMenuCommand((command, path) => path && void runForOne(command, path).catch(failed)),
    shellController.onMultiContextMenuCommand((command, paths) => void runForMany(command, paths).catch(failed)),
    vaultFileEvents.onFileRenamed(followRename),
  ]
  return () => removers.forEach((remove) => remove())
}
