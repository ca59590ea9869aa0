import {
  ArrowRight,
  Bookmark,
  Folder,
  Lock,
  LockOpen,
  PanelsTopLeft,
  Pencil,
  Shapes,
  ShieldOff,
  Trash2,
} from 'lucide-react'
import { bookmarksController, notesController } from '#core/controllers/index.ts'
import { isAtOrBelow } from '#core/models/index.ts'
import { folderLabel, folderOfPath, getPlatformCapabilities } from '#core/services/index.ts'
import { appStore, vaultTree } from '#core/stores/index.ts'
import { BottomSheet, type SheetAction } from '#core/ui/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { askForProtection, protectionOf, type ProtectionState } from '../protected-items/protected-item-layer.tsx'
import { setExpanded } from '../shell-store.ts'
import { editName, sidebarStore } from './sidebar-store.ts'
import { lockEntry } from './tree-menu-commands.ts'

interface Entry {
  path: string
  isDirectory: boolean
}

interface MenuItemOptions {
  openNote(path: string, newTab: boolean, source: string): void
  onChangeIcon(): void
  onRename(): void
  onMoveTo(): void
  onDelete(): void
  onToggleBookmark(): void
  onProtect(): void
  onOpenProtected(): void
  onRemoveProtection(): void
  onLock(): void
  protectedState: ProtectionState
  supportsProtectedFiles: boolean
}

function protectionItems({ isDirectory }: Entry, options: MenuItemOptions): SheetAction[] {
  if (options.protectedState === 'none') {
    return [{ id: 'protect', label: 'Protect with Password', icon: Lock, onPress: options.onProtect }]
  }
  const open = isDirectory ? 'Unlock Protected Folder' : 'Open Protected Item'
  const lock = isDirectory ? 'Lock Protected Folder' : 'Lock Protected Item'
  return [
    options.protectedState === 'locked'
      ? { id: 'open-protected', label: open, icon: LockOpen, onPress: options.onOpenProtected }
      : { id: 'lock-protected', label: lock, icon: Lock, onPress: options.onLock },
    { id: 'remove-protection', label: 'Remove Password Protection', icon: ShieldOff, onPress: options.onRemoveProtection },
  ]
}

/** What the phone offers for an entry, where there is no right click. */
export function buildFileTreeMenuItems(entry: Entry, options: MenuItemOptions): SheetAction[] {
  const { path, isDirectory } = entry
  const forNotes: SheetAction[] = [
    { id: 'open-new-tab', label: 'Open in New Tab', icon: PanelsTopLeft, onPress: () => options.openNote(path, true, 'sidebar') },
    { id: 'bookmark', label: 'Toggle Bookmark', icon: Bookmark, onPress: options.onToggleBookmark },
  ]
  return [
    ...(isDirectory || options.protectedState === 'locked' ? [] : forNotes),
    ...(options.supportsProtectedFiles ? protectionItems(entry, options) : []),
    ...(isDirectory ? [{ id: 'change-icon', label: 'Change Icon', icon: Shapes, onPress: options.onChangeIcon }] : []),
    { id: 'rename', label: 'Rename', icon: Pencil, onPress: options.onRename },
    { id: 'move-to', label: 'Move to...', icon: ArrowRight, onPress: options.onMoveTo },
    { id: 'delete', label: 'Delete', icon: Trash2, destructive: true, onPress: options.onDelete },
  ]
}

const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** The vault and its folders, without those where the entry is or can't go. */
export function moveTargetItems(
  { path }: Entry,
  vaultPath: string,
  folders: readonly string[],
  { onMove }: { onMove(folder: string): void },
): SheetAction[] {
  const isTarget = (folder: string) => folder !== folderOfPath(path) && !isAtOrBelow(folder, path)
  const inOrder = folders
    .map((folder) => ({ folder, label: folderLabel(folder, vaultPath) }))
    .sort((one, other) => names.compare(one.label, other.label))
  return [{ folder: vaultPath, label: folderLabel(vaultPath, vaultPath) }, ...inOrder]
    .filter(({ folder }) => isTarget(folder))
    .map(({ folder, label }) => ({ id: `move-${folder}`, label, icon: Folder, onPress: () => onMove(folder) }))
}

async function deleteFromSheet({ path, isDirectory }: Entry): Promise<void> {
  if (!confirm(`Move "${pathBaseName(path)}" to trash?`)) return
  await notesController.delete(path, { closeTabs: true, refresh: isDirectory })
}

async function moveFromSheet({ path }: Entry, folder: string): Promise<void> {
  const result = await notesController.move(path, folder)
  if (result.success && result.newPath) setExpanded(folder, true)
  else alert(result.error)
}

/** Both sheets of the phone's tree. */
export function EntrySheets() {
  const entry = sidebarStore((state) => state.actionsOf)
  const moving = sidebarStore((state) => state.movingOf)
  const vaultPath = appStore((state) => state.vaultPath)
  const actions = (of: Entry) =>
    buildFileTreeMenuItems(of, {
      openNote: notesController.open,
      onChangeIcon: () => sidebarStore.setState({ iconFolder: of.path }),
      onRename: () => editName(of.path),
      onMoveTo: () => sidebarStore.setState({ movingOf: of }),
      onDelete: () => void deleteFromSheet(of),
      onToggleBookmark: () => void bookmarksController.toggle(of.path),
      onProtect: () => void askForProtection('protect', of.path),
      onOpenProtected: () => void askForProtection('access', of.path),
      onRemoveProtection: () => void askForProtection('remove', of.path),
      onLock: () => lockEntry(of.path),
      protectedState: protectionOf(of.path),
      supportsProtectedFiles: getPlatformCapabilities().protectedFiles,
    })
  const targets = (of: Entry) =>
    moveTargetItems(of, vaultPath!, vaultTree.getState().index?.folderPaths() ?? [], {
      onMove: (folder) => void moveFromSheet(of, folder),
    })
  return (
    <>
      <BottomSheet
        open={entry !== null}
        title={entry ? pathBaseName(entry.path) : undefined}
        actions={entry ? actions(entry) : []}
        onClose={() => sidebarStore.setState({ actionsOf: null })}
      />
      <BottomSheet
        open={moving !== null}
        title="Move to..."
        actions={moving && vaultPath ? targets(moving) : []}
        onClose={() => sidebarStore.setState({ movingOf: null })}
      />
    </>
  )
}
