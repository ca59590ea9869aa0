import { FileImage, FileLock, FileText, Folder, FolderOpen, PenTool, Workflow } from 'lucide-react'
import type { VaultFile } from '#core/services/file-index.ts'
import type { IconShape } from '#core/ui/index.ts'
import { isBoardPath, isDrawingPath, isLockedFilePath, isMarkdownNotePath } from '#shared/paths/index.ts'

/** The icon of a file and the token of its colour; notes have none, so that the others stand out. */
export function fileKind(file: VaultFile, expanded: boolean): { icon: IconShape; kind?: string } {
  if (file.isDirectory) return { icon: expanded ? FolderOpen : Folder, kind: 'var(--accent-amber)' }
  if (isLockedFilePath(file.path)) return { icon: FileLock, kind: 'var(--accent-amber)' }
  if (isDrawingPath(file.path)) return { icon: PenTool, kind: 'var(--kind-drawing)' }
  if (isBoardPath(file.path)) return { icon: Workflow, kind: 'var(--success)' }
  return { icon: isMarkdownNotePath(file.path) ? FileText : FileImage }
}
