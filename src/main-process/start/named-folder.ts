import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync } from 'node:fs'
import { extname, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { LaunchArguments } from '#desktop/system/instance.ts'
import { isOnNetwork } from '../vault/files/mounts.ts'
import { isMarkdownFile, pathOf, resolveTarget } from '../shell/markdown-open-queue.ts'

const LONGEST_SILENCE = 3000

/** Asks in another process: a call that hangs would stop this one, and keep it from ending. */
async function answers(path: string): Promise<boolean> {
  const asked = spawn('stat', ['--file-system', path], { stdio: 'ignore' })
  asked.unref()
  const answer = once(asked, 'exit').then(
    () => true,
    () => true,
  )
  return Promise.race([answer, delay(LONGEST_SILENCE, false)])
}

/** Leaves out what is on a network disk that doesn't answer. */
export async function withoutSilent({ argv, cwd }: LaunchArguments): Promise<LaunchArguments> {
  const left: string[] = []
  for (const argument of argv) {
    const path = pathOf(argument, cwd)
    if (!path || !isOnNetwork(path) || (await answers(path))) left.push(argument)
    else console.error(`${path} was not opened: its disk doesn't answer.`)
  }
  return { argv: left, cwd }
}

/** The folder that an argument names, whether or not it exists. */
function namedFolder({ argv, cwd }: LaunchArguments): string | null {
  const name = argv.find((argument) => argument && !/^-|:\/\//.test(argument) && !extname(argument))
  return name ? resolve(cwd, name) : null
}

/**
 * Creates the folder that an argument names, since a new machine has no ~/Notes yet. Without `withParents` only the
 * folder itself is created: if the one around it is missing, too, the disk of both may be away.
 */
export function createNamedFolder(launch: LaunchArguments, { withParents = false } = {}): string | null {
  const folder = namedFolder(launch)
  if (!folder || existsSync(folder)) return folder
  try {
    mkdirSync(folder, { recursive: withParents })
    return folder
  } catch (error) {
    console.error(`The folder ${folder} isn't there, and could not be created:`, (error as Error).message)
    return null
  }
}

/** Tells the terminal which arguments open nothing. `createsFolder` says whether a missing folder will be created. */
export function tellUnopened({ argv, cwd }: LaunchArguments, createsFolder: boolean): void {
  for (const argument of argv) {
    const path = /^file:/i.test(argument) || !argument.includes('://') ? pathOf(argument, cwd) : null
    if (!path || resolveTarget(path, cwd)) continue
    if (existsSync(path)) console.error(`${path} was not opened: Yorv opens folders and Markdown notes.`)
    else if (isMarkdownFile(path)) console.error(`There is no note ${path}.`)
    else if (extname(path)) console.error(`${path} isn't there. Yorv opens folders and Markdown notes.`)
    else if (!createsFolder) console.error(`The folder ${path} isn't there.`)
  }
}
