import { Copy, FilePlus, FolderOpen, FolderPlus, PanelsTopLeft, Pencil, Trash2 } from 'lucide-react'
import { copyToClipboard, shellController } from '#core/controllers/index.ts'
import type { VaultFile } from '#core/services/file-index.ts'
import { say, type MenuEntry } from '#core/ui/index.ts'
import { protectionActions } from './protected-items/protected-item-layer.tsx'
import { createFolder, createNote, deleteNote, openNote } from './note-actions.ts'

async function copyPath(path: string) {
  if (await copyToClipboard(path)) say('success', 'File path copied')
  else say('error', 'Could not copy file path')
}

async function showInFolder(path: string) {
  const shown = await shellController.showInFinder(path).catch(() => false)
  if (!shown) say('error', 'Could not show the file in its folder')
}

/** What can be done with a file or folder, wherever it is shown. */
export function fileActions(file: VaultFile, rename: () => void, named?: (path: string) => void): MenuEntry[] {
  const { path, isDirectory } = file
  const inside: MenuEntry[] = [
    { label: 'New Note', icon: FilePlus, run: () => void createNote(path) },
    {
      label: 'New Folder',
      icon: FolderPlus,
      run: () => void createFolder(path).then((made) => made && named?.(made)),
    },
  ]
  return [
    ...(isDirectory ? inside : [{ label: 'Open in New Tab', icon: PanelsTopLeft, run: () => openNote(path, true) }]),
    'line',
    { label: 'Rename', icon: Pencil, keys: 'F2', run: rename },
    { label: 'Copy path', icon: Copy, run: () => void copyPath(path) },
    { label: 'Show in folder', icon: FolderOpen, run: () => void showInFolder(path) },
    ...protectionActions(path, isDirectory),
    'line',
    { label: 'Delete', icon: Trash2, danger: true, keys: 'Del', run: () => void deleteNote(path) },
  ]
}
