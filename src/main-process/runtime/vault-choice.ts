import { realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute } from 'node:path'
import type { Channels } from '../channels/index.ts'
import { getTransactionScope, type IndexDatabase } from '../database/index.ts'
import { isPathInside } from '../vault/is-path-inside.ts'

const KEY = 'vaultPath'

const GUARDS = [
  ['INSERT', `NEW.key = '${KEY}'`],
  ['UPDATE', `'${KEY}' IN (OLD.key, NEW.key)`],
  ['DELETE', `OLD.key = '${KEY}'`],
].map(
  ([event, isMeant]) => `
    CREATE TEMP TRIGGER keep_vault_path_${event} BEFORE ${event} ON main.preferences
    WHEN ${isMeant} AND NOT is_choosing_vault()
    BEGIN SELECT RAISE(ABORT, 'The vault is not chosen by SQL'); END;`,
)

const realPath = (path: string) => {
  try {
    return realpathSync(path)
  } catch {
    return path
  }
}

/** Pages can reach all files of the vault, so a folder above the user's home, such as the whole disk, can't be one. */
function canBeVault(path: unknown): path is string {
  if (typeof path !== 'string' || !isAbsolute(path)) return false
  const [home, folder] = [realPath(homedir()), realPath(path)]
  return home === folder || !isPathInside(home, folder)
}

/** The open vault decides which files pages can reach. They choose it here, and can't by writing into the index. */
export function createVaultChoice(index: IndexDatabase, channels: Channels['registry']) {
  const connection = index.getDb()
  let isChoosing = false
  connection.function('is_choosing_vault', () => Number(isChoosing))
  connection.exec(GUARDS.join(''))

  function setVaultPath(path: string): void {
    isChoosing = true
    try {
      index.setPreference(KEY, path)
    } finally {
      isChoosing = false
    }
  }
  channels.handle('runtime:can-be-vault', (_page, path) => canBeVault(path))
  channels.handle('runtime:store-vault-path', (_page, path) => {
    if (!canBeVault(path)) throw new Error('This folder holds more than notes. Choose one of your own.')
    return getTransactionScope(connection).step(() => setVaultPath(path))
  })
  return { setVaultPath }
}
