import { groupBy } from '#shared/group-by.ts'
import { pathBaseName, pathDirName, pathIdentityKey } from '#shared/paths/index.ts'
import type { KnownFile } from './known-paths.ts'

/**
 * Returns where another program has renamed folders to, by the keys of their paths. Files that were moved unchanged
 * show it: all of them are in the same new folder, which had no files before, and the old one has none any more.
 */
export function renamedFolders(
  known: ReadonlyMap<string, KnownFile>,
  listed: Iterable<string>,
  moved: ReadonlyMap<string, KnownFile>,
): Map<string, string> {
  const moves = [...moved].map(([to, { path }]) => ({ from: pathIdentityKey(path), to }))
  const kept = moves.filter(({ from, to }) => pathBaseName(from) === pathBaseName(to))
  if (kept.length === 0) return new Map()
  const before = new Set([...known].flatMap(([key, { item }]) => (item.kind === 'put' ? pathDirName(key) : [])))
  const now = new Set([...listed].map(pathDirName))
  const folders = new Map<string, string>()
  for (const [from, files] of groupBy(kept, (move) => pathDirName(move.from))) {
    const [to, ...others] = new Set(files.map((move) => pathDirName(move.to)))
    if (others.length === 0 && !now.has(from) && !before.has(to!)) folders.set(from, to!)
  }
  return folders
}

const linesOf = (bytes: Uint8Array) =>
  new TextDecoder()
    .decode(bytes)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)

/** Notes of one template have the same headings. */
const OWN_WORDS = /^(?!#+ ).*\p{L}/u

/** Whether somebody has only added lines to the older text, and it says enough to tell. */
export function holdsAllLines(bytes: Uint8Array, older: Uint8Array): boolean {
  const lines = new Set(linesOf(bytes))
  const olderLines = linesOf(older)
  return olderLines.some((line) => OWN_WORDS.test(line)) && olderLines.every((line) => lines.has(line))
}
