import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

export interface HomeMove {
  from: string
  to: string
}

/**
 * Who copies the data folder to a computer on which they have another name has other paths there, for the notes of all
 * vaults.
 */
export function createHomeMove(dataFolder: string) {
  const file = join(dataFolder, 'home')
  const to = homedir()
  const from = existsSync(file) ? readFileSync(file, 'utf8') : ''
  return {
    /** Null if the home folder in which the data folder was used last is still there. */
    move: from && from !== to && !existsSync(from) ? ({ from, to } satisfies HomeMove) : null,
    /** The next start finds nothing to do. */
    done: () => from !== to && writeFileSync(file, to),
  }
}
