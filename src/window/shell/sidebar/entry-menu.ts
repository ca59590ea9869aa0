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
import { folderLabel, folderOfPath } from '#core/notes/index.ts'
import type { SheetAction } from '#core/ui/index.ts'
import { nameCollator } from '#core/note-files/file-index.ts'
import { isAtOrBelow } from '#shared/paths/index.ts'
import type { ProtectionState } from '../protected-items/protected-item-layer.tsx'

export interface Entry {
  path: string
  isDirectory: boolean
}

interface MenuItemOptions {
  openInNewTab(path: string): void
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
    {
      id: 'remove-protection',
      label: 'Remove Password Protection',
      icon: ShieldOff,
      onPress: options.onRemoveProtection,
    },
  ]
}

/** The phone's actions for an entry, which replace the context menu. */
export function buildFileTreeMenuItems(entry: Entry, options: MenuItemOptions): SheetAction[] {
  const { path, isDirectory } = entry
  const forNotes: SheetAction[] = [
    {
      id: 'open-new-tab',
      label: 'Open in New Tab',
      icon: PanelsTopLeft,
      onPress: () => options.openInNewTab(path),
    },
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

/** The vault and its folders, without the entry's own folder and those that can't take it. */
export function moveTargetItems(
  { path }: Entry,
  vaultPath: string,
  folders: readonly string[],
  { onMove }: { onMove(folder: string): void },
): SheetAction[] {
  const isTarget = (folder: string) => folder !== folderOfPath(path) && !isAtOrBelow(folder, path)
  const inOrder = folders
    .map((folder) => ({ folder, label: folderLabel(folder, vaultPath) }))
    .sort((one, other) => nameCollator().compare(one.label, other.label))
  return [{ folder: vaultPath, label: folderLabel(vaultPath, vaultPath) }, ...inOrder]
    .filter(({ folder }) => isTarget(folder))
    .map(({ folder, label }) => ({ id: `move-${folder}`, label, icon: Folder, onPress: () => onMove(folder) }))
}
