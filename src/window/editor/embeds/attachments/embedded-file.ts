import { getRuntimeVaultDir } from '#core/runtime/index.ts'
import { vaultTree } from '#core/workspace/index.ts'
import type { LinkResolver } from '../../extensions/links-and-menus/link-resolver.ts'
import { LOCKED_FILE_SUFFIX, stripLockedSuffix } from '#shared/paths/index.ts'
import { embedKindOf } from './attachment-kind.ts'

/** The path, from the vault's top, of a file that a note embeds. One that isn't there is found by its name, like a note. */
export function embeddedFile(target: string, resolveLink: LinkResolver): string {
  const top = `${getRuntimeVaultDir()}/`
  for (const file of [target, target + LOCKED_FILE_SUFFIX])
    if (vaultTree.getState().index?.find(top + file)) return file
  const path = resolveLink(target)?.path
  return path?.startsWith(top) && embedKindOf(stripLockedSuffix(path)) === embedKindOf(target)
    ? path.slice(top.length)
    : target
}
