import { followMoveOnMaps } from './moved-on-maps.ts'
import { moveNamedPaths, type NamedPathsContext } from './named-paths.ts'

/**
 * Gives a file or folder that was moved its new path wherever else it is named: in settings, collections and boards.
 * `moveRows` does this in the index. If one of them fails, all keep the old path.
 */
export async function followMove(
  context: NamedPathsContext,
  from: string,
  to: string,
  moveRows: () => Promise<unknown> = async () => {},
): Promise<void> {
  const takeBack = await moveNamedPaths(context, from, to)
  try {
    await moveRows()
  } catch (error) {
    await takeBack()
    throw error
  }
  followMoveOnMaps(context, from, to)
}
