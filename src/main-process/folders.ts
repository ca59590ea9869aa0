import { chmodSync, closeSync, lstatSync, mkdirSync, openSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

/** The folder of the program's own data on this machine. */
export const platformDataFolder = () => join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'Yorv')

/** The same, unless a test has named one of its own. */
export const dataFolder = () => resolve(process.env.YORV_TEST_USER_DATA_PATH || platformDataFolder())

export const browserProfile = (dataFolder: string) => join(dataFolder, 'chromium')

/** Creates the data folder, or corrects its access: what it knows of the notes is nobody's business but the user's. */
export function openDataFolder(): string {
  const folder = dataFolder()
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  try {
    // SQLite would let others read it, and gives its log the access of the index.
    closeSync(openSync(join(folder, 'yorv.db'), 'a', 0o600))
  } catch {
    // The call that opens the index reports what is wrong with it.
  }
  for (const path of [folder, ...readdirSync(folder).map((name) => join(folder, name))]) {
    try {
      const status = lstatSync(path)
      if (status.mode & 0o077 && !status.isSymbolicLink()) chmodSync(path, status.mode & 0o700)
    } catch (error) {
      console.warn('[Main] Others may be able to read the data folder:', error)
    }
  }
  return folder
}

/** Returns the program's own folder, with package.json, the assets and the build. */
export function programFolder(): string {
  const here = fileURLToPath(import.meta.url)
  return here.slice(0, here.lastIndexOf(here.endsWith('.ts') ? '/src/' : '/dist/'))
}
