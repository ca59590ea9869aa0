import { existsSync, readdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { isAtOrBelow } from '#shared/paths/index.ts'
import { BACKUP_FOLDER, isBackup } from '../backup/index.ts'
import { createLockedFileApi } from '../files/index.ts'
import { absolute } from './locate.ts'

const files = createLockedFileApi()

/** The migration of tasks has kept the lines that it changed, in the vault's own folder. */
export async function forgetMigratedLines(vault: string, path: string): Promise<void> {
  const folder = join(vault, '.yorv')
  const backups = existsSync(folder)
    ? readdirSync(folder).filter((name) => /^migration-backup-.*\.jsonl$/.test(name))
    : []
  const isOfPath = (line: string) => isAtOrBelow(absolute(resolve(vault, JSON.parse(line).path)), absolute(path))
  for (const name of backups) {
    const lines = (await files.readFile(join(folder, name))).split('\n')
    const kept = lines.filter((line) => !line || !isOfPath(line))
    if (kept.length < lines.length) await files.writeFile(join(folder, name), kept.join('\n'))
  }
}

/** An index that was damaged is kept, since some of it stands nowhere else. Only the user can say when it may go. */
export const findDamagedIndex = (dataFolder: string): string | undefined =>
  readdirSync(dataFolder)
    .filter((name) => /^yorv-damaged-.*\.db$/.test(name))
    .map((name) => join(dataFolder, name))[0]

/** They hold all notes as they were, so only the user can say when they may go. */
export function findBackups(vault: string): string | undefined {
  const folder = join(vault, BACKUP_FOLDER)
  return existsSync(folder) && readdirSync(folder).some(isBackup) ? folder : undefined
}
