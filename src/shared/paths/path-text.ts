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

/** The name by which a note is shown and linked. */
export function withoutNoteSuffix(name: string): string {
  return name.replace(/\.(?:md|markdown)$/i, '')
}

/** The title under which notes, drawings and boards are indexed. */
export function noteBaseName(path: string): string {
  return pathBaseName(path).replace(/\.(?:excalidraw\.md|excalidraw|brain|md|markdown)$/i, '')
}

/** The first of name, name-1, name-2 … that is free in the folder; the number stands before the extension. */
export function deduplicateFilename(folder: string, name: string, exists: (path: string) => boolean): string {
  const dot = name.lastIndexOf('.')
  const [base, extension] = dot === -1 ? [name, ''] : [name.slice(0, dot), name.slice(dot)]
  let candidate = name
  for (let count = 1; exists(`${folder}/${candidate}`); count++) candidate = `${base}-${count}${extension}`
  return candidate
}
