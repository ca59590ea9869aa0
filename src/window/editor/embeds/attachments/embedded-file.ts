import { getRuntimeVaultDir } from '#core/runtime/index.ts'
import { vaultTree } from '#core/workspace/index.ts'
import type { LinkResolver } from '../../extensions/links-and-menus/link-resolver.ts'
import { LOCKED_FILE_SUFFIX, pathDirName, stripLockedSuffix } from '#shared/paths/index.ts'
import { embedKindOf } from './attachment-kind.ts'

/**
 * The path, from the vault's top, of a file that a note embeds: beside the note if only its name is given, else from the
 * top. One that isn't there is found by its name, like a note.
 */
export function embeddedFile(target: string, notePath: string | null, resolveLink: LinkResolver): string {
  const top = `${getRuntimeVaultDir()}/`
  const beside = notePath && !target.includes('/') ? [`${pathDirName(notePath)}/${target}`] : []
  const there = [...beside, top + target]
    .flatMap((path) => [path, path + LOCKED_FILE_SUFFIX])
    .find((path) => vaultTree.getState().index?.find(path))
  if (there?.startsWith(top)) return there.slice(top.length)
  const path = resolveLink(target)?.path
  return path?.startsWith(top) && embedKindOf(stripLockedSuffix(path)) === embedKindOf(target)
    ? path.slice(top.length)
    : target
}
