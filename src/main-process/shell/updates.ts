import { spawn } from 'node:child_process'
import { join } from 'node:path'
import type { UpdateState } from '#shared/channels/system.ts'
import type { Context } from './context.ts'
import { installerRedirect, takeRedirectNote } from './installer-redirect.ts'

const redirectNoteFile = (platformDataFolder: string) => join(platformDataFolder, 'squirrel-redirect.json')

/** True when a newer version beside this one starts in its place, as the Windows installer keeps them. */
export const handOverToNewest = (platformDataFolder: string) =>
  process.platform === 'win32' &&
  installerRedirect({
    executable: process.execPath,
    args: process.argv,
    noteFile: redirectNoteFile(platformDataFolder),
    run: (program, args) => spawn(program, args, { detached: true, stdio: 'ignore' }).unref(),
  })

/** On Linux, the program is updated by whatever installed it, so windows show no controls for updates. */
const UNSUPPORTED: UpdateState = { status: 'unsupported' }

export function registerUpdateHandlers({
  channels,
  platformDataFolder,
}: Pick<Context, 'channels' | 'platformDataFolder'>): void {
  channels.handle('get-squirrel-redirect', () => takeRedirectNote(redirectNoteFile(platformDataFolder)))
  channels.handle('updater:get-state', () => UNSUPPORTED)
  channels.handle('updater:check', () => UNSUPPORTED)
  channels.handle('updater:install', () => false)
}
