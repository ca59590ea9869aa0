import { fittingStem, splitFileName } from '#shared/paths/index.ts'

const START = ' (sync conflict '
/** The time, or what a first connection puts in its place. */
const LONGEST_MARK = 'local 0123456789ab-100'

/** The parts of a conflict copy's name around its mark. A long name loses its end, so that the disk takes it. */
export function conflictCopyNameParts(
  path: string,
  split = splitFileName,
): { folder: string; prefix: string; suffix: string } {
  const start = path.lastIndexOf('/') + 1
  const [stem, ending] = split(path.slice(start))
  const suffix = `)${ending}`
  return { folder: path.slice(0, start), prefix: fittingStem(stem, START + LONGEST_MARK + suffix) + START, suffix }
}

export function conflictCopyName(path: string, time = Date.now()): string {
  const { folder, prefix, suffix } = conflictCopyNameParts(path)
  const stamp = new Date(time).toISOString().slice(0, 19).replaceAll(':', '-')
  return folder + prefix + stamp + suffix
}
