import { forgetKeptVaults, getTransactionScope, type IndexDatabase } from '../database/index.ts'
import { moveInnerDisks } from '../vault/files/index.ts'
import type { HomeMove } from './home-move.ts'

/** Must run before anything reads the preferences. Returns false if they can't be written, as on a full disk. */
export function movePreferences({ getDb }: Pick<IndexDatabase, 'getDb'>, { from, to }: HomeMove): boolean {
  // A preference is a path or JSON. The old home may be a part of the new one, and a start that fails is repeated, so only
  // whole paths count.
  const moved = (value: string) =>
    ['/', '"'].reduce((text, end) => text.replaceAll(`"${from}${end}`, () => `"${to}${end}`), `"${value}"`).slice(1, -1)
  const find = getDb().prepare<[string], [key: string, value: string]>(
    'SELECT key, value FROM preferences WHERE instr(value, ?)',
  )
  const store = getDb().prepare('UPDATE preferences SET value = ? WHERE key = ?')
  try {
    for (const [key, value] of find.raw().all(from)) store.run(moved(value), key)
    // The copied folder has another id.
    getDb().exec("DELETE FROM preferences WHERE key = 'vaultFolderId'")
    return true
  } catch (error) {
    console.error('[Main] Could not store the paths of another home folder:', error)
    return false
  }
}

interface Given {
  index: Pick<IndexDatabase, 'getDb' | 'moveNotePaths'>
  followers: readonly { followVault(from: string, to: string): Promise<void> }[]
}

/** What is known of the notes of all vaults gets the paths of the new home folder. */
export async function followHome({ from, to }: HomeMove, { index, followers }: Given): Promise<void> {
  // What the files of other vaults don't tell is moved, too, and waits until they are opened.
  await getTransactionScope(index.getDb()).step(() => forgetKeptVaults(index.getDb()))
  await index.moveNotePaths(from, to)
  moveInnerDisks(from, to)
  for (const follower of followers) await follower.followVault(from, to)
}
