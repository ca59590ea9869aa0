/** A worker searches so many notes in about a millisecond. */
const PATHS_IN_A_PORTION = 250
/** No path contains this character. */
const SEPARATOR = '\0'

/** Workers get the paths as one text, which is copied much quicker than a list. */
export type PathPortion = string

export function portionsOf(paths: readonly string[]): PathPortion[] {
  const count = Math.ceil(paths.length / PATHS_IN_A_PORTION)
  return Array.from({ length: count }, (_, at) =>
    paths.slice(at * PATHS_IN_A_PORTION, (at + 1) * PATHS_IN_A_PORTION).join(SEPARATOR),
  )
}

export const pathsOf = (portion: PathPortion): string[] => portion.split(SEPARATOR)
