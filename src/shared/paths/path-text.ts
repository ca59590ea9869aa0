import { freeName } from './free-name.ts'

/** Helpers on the text of a path; none of them touches the disk. */

export function forwardSlashPath(path: string): string {
  return path.replaceAll('\\', '/')
}

/** The last segment; a path that ends in a slash has none and stays as it is. */
export function pathBaseName(path: string): string {
  const text = forwardSlashPath(path)
  return text.slice(text.lastIndexOf('/') + 1) || path
}

export function pathDirName(path: string): string {
  const text = forwardSlashPath(path)
  return text.slice(0, Math.max(text.lastIndexOf('/'), 0))
}

/** Written without a pattern: one would look at each slash of a long row anew. The root becomes empty. */
export function withoutClosingSlashes(path: string): string {
  let end = path.length
  while (end > 0 && (path[end - 1] === '/' || path[end - 1] === '\\')) end--
  return path.slice(0, end)
}

/** A closing slash doesn't belong to the name of a folder; the root has no name. */
const nameEnd = (folder: string) => (folder.endsWith('/') ? folder.length - 1 : folder.length)

/** Whether the path is the folder or lies somewhere in it. To guard access to files use `isPathInside`. */
export function isAtOrBelow(path: string, folder: string): boolean {
  const end = nameEnd(folder)
  return (path.length === end || path[end] === '/') && path.startsWith(folder.slice(0, end))
}

/** Without the folder itself. */
export function isBelow(path: string, folder: string): boolean {
  return path.length > nameEnd(folder) + 1 && isAtOrBelow(path, folder)
}

/** The path from the folder on, without a slash before it; null if it doesn't lie in the folder. */
export function pathBelow(path: string, folder: string): string | null {
  return isBelow(path, folder) ? path.slice(nameEnd(folder) + 1) : null
}

/** The new path of a file or folder after one that it may lie in was moved. */
export function pathAfterMove(path: string, from: string, to: string): string {
  return isAtOrBelow(path, from) ? to.slice(0, nameEnd(to)) + path.slice(nameEnd(from)) : path
}

/** Returns what finds the path of a file after all these moves, one after the other. There may be thousands of them. */
export function pathAfterMoves(moves: readonly { from: string; to: string }[]): (path: string) => string {
  const starts = new Map<string, number[]>()
  for (const [at, { from }] of moves.entries()) {
    const start = withoutClosingSlashes(from)
    const known = starts.get(start)
    if (known) known.push(at)
    else starts.set(start, [at])
  }
  /** The first of the later moves in which the path takes part. */
  function findMove(path: string, earliest: number): number {
    const at = starts.get(path)?.find((move) => move >= earliest) ?? moves.length
    return path ? Math.min(at, findMove(pathDirName(path), earliest)) : at
  }
  return (path) => {
    for (let at = findMove(path, 0); at < moves.length; at = findMove(path, at + 1))
      path = pathAfterMove(path, moves[at]!.from, moves[at]!.to)
    return path
  }
}

/** The name by which a note is shown and linked. */
export function withoutNoteSuffix(name: string): string {
  return name.replace(/\.(?:md|markdown)$/i, '')
}

/** The title under which notes, drawings and boards are indexed. */
export function noteBaseName(path: string): string {
  return pathBaseName(path).replace(/\.(?:excalidraw\.md|excalidraw|brain|md|markdown)$/i, '')
}

/** Adds the first of these extensions to a path that has none of them. */
export function withExtension(path: string, extensions: string[] = []): string {
  const lower = path.toLowerCase()
  return !extensions.length || extensions.some((one) => lower.endsWith(`.${one}`)) ? path : `${path}.${extensions[0]}`
}

/** The first of name, name-1, name-2 … that is free in the folder; the number stands before the extension. */
export function deduplicateFilename(folder: string, name: string, exists: (path: string) => boolean): string {
  const dot = name.lastIndexOf('.')
  const [base, extension] = dot === -1 ? [name, ''] : [name.slice(0, dot), name.slice(dot)]
  return freeName(
    name,
    (count) => `${base}-${count}${extension}`,
    (free) => exists(`${folder}/${free}`),
  )
}
