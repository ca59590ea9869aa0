/** As many notes as a worker searches in about a millisecond. */
const PATHS_IN_A_PORTION = 250
/** The one character that no path holds. */
const SEPARATOR = '\0'

/** Paths as workers get them: one text is copied much quicker than a list. */
export type PathPortion = string

export function portionsOf(paths: readonly string[]): PathPortion[] {
  const count = Math.ceil(paths.length / PATHS_IN_A_PORTION)
  return Array.from({ length: count }, (_, at) =>
    paths.slice(at * PATHS_IN_A_PORTION, (at + 1) * PATHS_IN_A_PORTION).join(SEPARATOR),
  )
}

export const pathsOf = (portion: PathPortion): string[] => portion.split(SEPARATOR)
