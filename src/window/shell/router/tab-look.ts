import { displayName } from '#core/note-files/note-titles.ts'
import type { WorkspaceTab } from '#core/workspace/index.ts'

const SPECIAL_TITLES = { 'get-started': 'Get started', 'markdown-showcase': 'Markdown showcase' } as const

const specialTabTitle = (kind: NonNullable<WorkspaceTab['kind']>): string => SPECIAL_TITLES[kind]

export function tabTitle({ kind, path }: WorkspaceTab): string {
  if (kind) return specialTabTitle(kind)
  return path ? displayName(path) : 'New tab'
}
