import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

/** The folder of the program's own data on this machine. */
export const platformDataFolder = () => join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'Yorv')

/** The same, unless a test has named one of its own. */
export const dataFolder = () => resolve(process.env.YORV_TEST_USER_DATA_PATH || platformDataFolder())

/** Where the program itself lies: package.json, assets and what was built. */
export function programFolder(): string {
  const here = fileURLToPath(import.meta.url)
  return here.slice(0, here.lastIndexOf(here.endsWith('.ts') ? '/src/' : '/dist/'))
}
