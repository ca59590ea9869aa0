import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'

/**
 * Returns the user's folder for documents. On Linux, the desktop's settings contain its path, whose name depends on the
 * user's language.
 */
export function documentsFolder(
  home = homedir(),
  config = process.env.XDG_CONFIG_HOME || join(home, '.config'),
): string {
  const usual = join(home, 'Documents')
  if (process.platform !== 'linux') return usual
  try {
    const listed = /^[ \t]*XDG_DOCUMENTS_DIR="(.*)"/m.exec(readFileSync(join(config, 'user-dirs.dirs'), 'utf8'))?.[1]
    const path = listed?.replace(/^\$HOME(?=\/|$)/, () => home).replace(/\\(.)/g, '$1')
    return path && isAbsolute(path) ? join(path) : usual
  } catch {
    return usual
  }
}
