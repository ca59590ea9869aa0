import { findAppBridge } from '../runtime/bridge.ts'

/** How many files lie in these folders that Yorv shows nowhere. */
export async function countUnlistedFiles(folders: string[]): Promise<number> {
  if (!folders.length) return 0
  try {
    return (await findAppBridge()?.countUnlistedFiles?.(folders)) ?? 0
  } catch (error) {
    console.warn('[notes] files that are not shown could not be counted:', error)
    return 0
  }
}
