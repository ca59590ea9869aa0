/** The name if it isn't taken, otherwise the first numbered one that isn't. Numbers start at 1. */
export function freeName(
  name: string,
  numbered: (count: number) => string,
  isTaken: (name: string) => boolean,
): string {
  let free = name
  for (let count = 1; isTaken(free); count++) free = numbered(count)
  return free
}

/**
 * The same for something that is created: `take` returns null if the name is taken. It should find out by creating
 * without replacing, since another program may take the name at any moment.
 */
export async function takeFreeName<Taken>(
  name: string,
  numbered: (count: number) => string,
  take: (name: string) => Promise<Taken | null>,
): Promise<Taken> {
  let taken = await take(name)
  for (let count = 1; taken === null; count++) taken = await take(numbered(count))
  return taken
}

/** For operations that never replace a file: the path when the work is done, null when it was taken. */
export async function unlessTaken(path: string, work: Promise<unknown>): Promise<string | null> {
  try {
    await work
    return path
  } catch (error) {
    if ((error as { code?: unknown }).code === 'EEXIST') return null
    throw error
  }
}
