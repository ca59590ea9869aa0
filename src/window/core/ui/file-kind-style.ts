import { Columns3, FileLock, FileText, PenTool, Workflow } from 'lucide-react'
import { isBoardPath, isDrawingPath, isLockedFilePath } from '#shared/paths/index.ts'
import type { IconShape } from './parts/icon.tsx'

export interface FileKindStyle {
  Icon: IconShape
  color: string
  bg: string
  hoverBg: string
}

/** The icon takes the light shade of a colour, the ground behind it the full one. */
const kind = (Icon: IconShape, light: string, full: string): FileKindStyle => ({
  Icon,
  color: light,
  bg: `rgba(${full}, 0.1)`,
  hoverBg: `rgba(${full}, 0.2)`,
})

const locked = kind(FileLock, '#fbbf24', '245, 158, 11')
const drawing = kind(PenTool, '#f472b6', '236, 72, 153')
const board = kind(Workflow, '#34d399', '16, 185, 129')
const kanban = kind(Columns3, '#38bdf8', '14, 165, 233')
const note = kind(FileText, 'var(--accent-primary)', 'var(--accent-rgb)')

export function fileKindStyle(path: string): FileKindStyle {
  // A protected drawing is a protected file first.
  if (isLockedFilePath(path)) return locked
  if (isDrawingPath(path)) return drawing
  if (isBoardPath(path)) return board
  return /[/\\]_kanban[/\\]/i.test(path) ? kanban : note
}
