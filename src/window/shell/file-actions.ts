import { Copy, FolderOpen, Pencil, Trash2 } from 'lucide-react'
import { copyToClipboard, shellController } from '#core/controllers/index.ts'
import { say, type MenuEntry } from '#core/ui/index.ts'
import { protectionActions } from './protected-items/protected-item-layer.tsx'
import { deleteNote } from './note-actions.ts'

async function copyPath(path: string) {
  if (await copyToClipboard(path)) say('success', 'File path copied')
  else say('error', 'Could not copy file path')
}

async function showInFolder(path: string) {
  const shown = await shellController.showInFinder(path).catch(() => false)
  if (!shown) say('error', 'Could not show the file in its folder')
}

/** What can be done with a file, wherever it is shown. */
export const fileActions = (path: string, rename: () => void): MenuEntry[] => [
  { label: 'Rename', icon: Pencil, keys: 'F2', run: rename },
  { label: 'Copy path', icon: Copy, run: () => void copyPath(path) },
  { label: 'Show in folder', icon: FolderOpen, run: () => void showInFolder(path) },
  ...protectionActions(path),
  'line',
  { label: 'Delete', icon: Trash2, danger: true, keys: 'Del', run: () => void deleteNote(path) },
]
