import { vaultTree } from '#core/workspace/index.ts'
import type { LinkPlace } from '../extensions/links-and-menus/index.ts'

/** The note and heading to which a link leads. A link with only "#heading" leads to a place in its own note. */
export function resolveLink(target: string, notePath: string | null): LinkPlace | null | undefined {
  const { index, isComplete } = vaultTree.getState()
  const found = index?.names.locate(target, notePath)
  if (found) return { path: found.file.path, anchor: found.anchor }
  if (target.startsWith('#') && notePath) return { path: notePath, anchor: target.slice(1) }
  return isComplete ? null : undefined
}
