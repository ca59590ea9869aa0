import type { IndexDatabase } from '../database/index.ts'
import { moveInnerDisks } from '../vault/files/index.ts'
import type { HomeMove } from './home-move.ts'

/** Must run before anything reads the preferences. */
export function movePreferences({ getDb }: Pick<IndexDatabase, 'getDb'>, { from, to }: HomeMove): void {
  const [old, next] = [`${from}/`, `${to}/`]
  getDb().prepare('UPDATE preferences SET value = replace(value, ?, ?) WHERE instr(value, ?)').run(old, next, old)
  // The copied folder has another id.
  getDb().exec("DELETE FROM preferences WHERE key = 'vaultFolderId'")
}

interface Given {
  index: Pick<IndexDatabase, 'moveNotePaths'>
  followers: readonly { followVault(from: string, to: string): Promise<void> }[]
}

/** What is known of the notes of all vaults gets the paths of the new home folder. */
export async function followHome({ from, to }: HomeMove, { index, followers }: Given): Promise<void> {
  await index.moveNotePaths(from, to)
  moveInnerDisks(from, to)
  for (const follower of followers) await follower.followVault(from, to)
}
