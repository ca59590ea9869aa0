import { pathBelow } from '#shared/paths/index.ts'
import { foldSearchText } from '#shared/search/index.ts'

const mostChoices = 50

/** The Markdown notes by their path in the vault, in order. */
export function listNotePaths(notes: readonly { path: string }[], vaultPath: string | null): string[] {
  return notes
    .filter(({ path }) => path.endsWith('.md'))
    .map(({ path }) => (vaultPath && pathBelow(path, vaultPath)) || path)
    .sort()
}

/** The first paths that hold the text; a large vault is not read to its end for them. */
export function findNotePaths(paths: readonly string[], query: string): string[] {
  const found: string[] = []
  for (const path of paths) {
    if (found.length === mostChoices) break
    if (foldSearchText(path).includes(query)) found.push(path)
  }
  return found
}
