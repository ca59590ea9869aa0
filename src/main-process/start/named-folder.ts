import { existsSync, mkdirSync } from 'node:fs'
import { extname, resolve } from 'node:path'
import type { LaunchArguments } from '#desktop/system/instance.ts'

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

/** For the terminal of a start that has handed its arguments to the running program. */
export function tellMissingFolder(launch: LaunchArguments): void {
  const folder = namedFolder(launch)
  if (folder && !existsSync(folder)) console.error(`The folder ${folder} isn't there.`)
}
