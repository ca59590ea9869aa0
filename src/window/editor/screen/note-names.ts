import { vaultTree } from '#core/workspace/index.ts'
import type { LinkPlace } from '../extensions/links-and-menus/index.ts'

/** Where a link in this note leads: to another one, or with "#heading" alone to a place in the note itself. */
export function resolveLink(target: string, notePath: string | null): LinkPlace | null | undefined {
  const { index, isComplete } = vaultTree.getState()
  const found = index?.names.locate(target, notePath)
  if (found) return { path: found.file.path, anchor: found.anchor }
  if (target.startsWith('#') && notePath) return { path: notePath, anchor: target.slice(1) }
  return isComplete ? null : undefined
}
