import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, relative, sep } from 'node:path'

export interface HomeMove {
  from: string
  to: string
}

/**
 * Earlier versions stored no home folder. Their last vault tells it if it lay in a home beside this one, and is now at the
 * same place here.
 */
async function earlierHome(dataFolder: string, home: string): Promise<string> {
  const { default: Database } = await import('better-sqlite3')
  try {
    const index = new Database(join(dataFolder, 'yorv.db'), { readonly: true })
    try {
      const vault = index.prepare("SELECT value FROM preferences WHERE key = 'vaultPath'").pluck().get() as string
      const [user = '', ...place] = relative(dirname(home), vault).split(sep)
      // The vault may be on a network disk, which could hold up the start for ever.
      const isElsewhere = user !== '..' && user !== basename(home)
      return isElsewhere && existsSync(join(home, ...place)) ? join(dirname(home), user) : ''
    } finally {
      index.close()
    }
  } catch {
    // There is no index yet, or it has to be repaired first.
    return ''
  }
}

/**
 * Who copies the data folder to a computer on which they have another name has other paths there, for the notes of all
 * vaults.
 */
export async function createHomeMove(dataFolder: string) {
  const file = join(dataFolder, 'home')
  const to = homedir()
  const stored = existsSync(file) ? readFileSync(file, 'utf8') : ''
  const from = stored || (await earlierHome(dataFolder, to))
  return {
    /** Null if the home folder in which the data folder was used last is still there. */
    move: from && from !== to && !existsSync(from) ? ({ from, to } satisfies HomeMove) : null,
    /** The next start finds nothing to do. */
    done: () => stored !== to && writeFileSync(file, to),
  }
}
