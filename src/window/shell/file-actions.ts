import { Copy, FolderOpen, Pencil, Trash2 } from 'lucide-react'
import type { MenuEntry } from '#core/ui/index.ts'
import { protectionActions } from './protected-items/protected-item-layer.tsx'
import { deleteNote, FILE_COMMANDS } from './note-actions.ts'

/** Returns the menu entries for a file. */
export const fileActions = (path: string, rename: () => void): MenuEntry[] => [
  { label: 'Rename', icon: Pencil, run: rename },
  { label: 'Copy path', icon: Copy, run: () => void FILE_COMMANDS['copy-file-path'](path) },
  { label: 'Show in folder', icon: FolderOpen, run: () => void FILE_COMMANDS['show-in-finder'](path) },
  ...protectionActions(path),
  'line',
  { label: 'Delete', icon: Trash2, danger: true, run: () => void deleteNote(path) },
]
