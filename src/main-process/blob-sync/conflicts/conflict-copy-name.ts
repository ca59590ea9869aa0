/** The parts of a conflict copy's name around its time. */
export function conflictCopyNameParts(path: string): { folder: string; prefix: string; suffix: string } {
  const start = path.lastIndexOf('/') + 1
  const name = path.slice(start)
  const dot = name.lastIndexOf('.')
  const [stem, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
  return { folder: path.slice(0, start), prefix: `${stem} (sync conflict `, suffix: `)${extension}` }
}

export function conflictCopyName(path: string, time = Date.now()): string {
  const { folder, prefix, suffix } = conflictCopyNameParts(path)
  const stamp = new Date(time).toISOString().slice(0, 19).replaceAll(':', '-')
  return folder + prefix + stamp + suffix
}
