import type { EditorState } from '@codemirror/state'
import { getRuntimeVaultDir } from '#core/runtime/index.ts'
import { LOCKED_FILE_SUFFIX, pathDirName } from '#shared/paths/index.ts'
import { linkResolver } from '../../extensions/links-and-menus/link-resolver.ts'

/** Links may leave out ".md", and never name the suffix of protected files. */
const suffixes = ['', '.md', LOCKED_FILE_SUFFIX, `.md${LOCKED_FILE_SUFFIX}`]

/** The file of an embedded drawing. One that the list of notes doesn't know yet is expected beside the note. */
export function findDrawing(target: string, state: EditorState, notePath: string | null): string | null {
  const resolve = state.facet(linkResolver)
  for (const suffix of suffixes) {
    const place = resolve(target + suffix)
    if (place?.path) return place.path
  }
  const folder = notePath ? pathDirName(notePath) : getRuntimeVaultDir()
  return folder && `${folder}/${target}`
}
