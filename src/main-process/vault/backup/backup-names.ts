import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Relative to the vault. */
export const BACKUP_FOLDER = '.yorv/backups'
export const isBackup = (name: string): boolean => name.startsWith('vault-backup-') && name.endsWith('.tar.gz')

const MOST_ATTEMPTS = 32
const VALID_ID = /^[A-Za-z0-9-]+$/
const PARTIAL = /^\.vault-backup-[A-Za-z0-9-]+\.partial$/

export interface BackupName {
  archiveName: string
  archivePath: string
  temporaryName: string
  temporaryPath: string
}

/** Partial files that backups of this process are writing, with the number of their users. */
const reserved = new Map<string, number>()

function reserve(path: string): void {
  reserved.set(path, (reserved.get(path) ?? 0) + 1)
}

export function releaseBackupName({ temporaryPath }: BackupName): void {
  const users = (reserved.get(temporaryPath) ?? 0) - 1
  if (users > 0) reserved.set(temporaryPath, users)
  else reserved.delete(temporaryPath)
}

/** Removes the partial files of interrupted backups. */
export function removeStalePartials(folder: string): void {
  for (const name of readdirSync(folder)) {
    const path = join(folder, name)
    if (PARTIAL.test(name) && !reserved.has(path)) rmSync(path, { force: true })
  }
}

/** Finds a free name and creates its partial file, which stays reserved until `releaseBackupName`. */
export function allocateBackupName(folder: string, stamp: string, createId: () => string): BackupName {
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt += 1) {
    const id = createId()
    if (!VALID_ID.test(id)) throw new Error('Invalid backup identifier')
    const archiveName = `vault-backup-${stamp}-${id}.tar.gz`
    const temporaryName = `.vault-backup-${id}.partial`
    const name: BackupName = {
      archiveName,
      archivePath: join(folder, archiveName),
      temporaryName,
      temporaryPath: join(folder, temporaryName),
    }
    if (existsSync(name.archivePath)) continue
    reserve(name.temporaryPath)
    try {
      // The archive contains all notes, including those that are protected later.
      writeFileSync(name.temporaryPath, '', { flag: 'wx', mode: 0o600 })
      return name
    } catch (error) {
      releaseBackupName(name)
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
  throw new Error('Could not allocate a unique backup name')
}
