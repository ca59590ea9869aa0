import { requireAppBridge } from '../runtime/bridge.ts'

/** This many paths are encoded and sent within a few milliseconds. */
export const PATHS_AT_ONCE = 2000

let lastId = 0
let sent: { paths: readonly string[]; id: number; isThere: Promise<void> } | undefined

async function send(paths: readonly string[], id: number): Promise<void> {
  for (let from = 0; from < paths.length && id === lastId; from += PATHS_AT_ONCE)
    await requireAppBridge().addFindInFilesPaths(id, paths.slice(from, from + PATHS_AT_ONCE))
}

/** Sends a long list of files to the main process, unless it has the list already. Returns the list's number. */
export async function sendPaths(paths: readonly string[]): Promise<number> {
  if (sent?.paths !== paths) {
    const id = ++lastId
    sent = { paths, id, isThere: send(paths, id) }
  }
  const { id, isThere } = sent
  try {
    await isThere
  } catch (error) {
    // The next search tries again.
    sent = undefined
    throw error
  }
  return id
}
