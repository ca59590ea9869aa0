import { execFile, type ExecFileException } from 'node:child_process'
import { createHash, randomUUID } from 'node:crypto'
import { mkdir, open, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { DAY_MS } from '#shared/paths/index.ts'
import { assertVaultThere } from '../files/index.ts'
import {
  allocateBackupName,
  BACKUP_FOLDER,
  type BackupName,
  isBackup,
  releaseBackupName,
  removeStalePartials,
} from './backup-names.ts'
import { sharedVaultOperationRunner, type VaultOperationRunner } from './vault-operation-runner.ts'

const INTERVAL = 7 * DAY_MS
const KEPT = 2
const LONGEST_RUN = 5 * 60_000

export interface VaultBackupOptions {
  getPreference(key: string): string | null
  setPreference(key: string, value: string): Promise<void> | void
  runner?: VaultOperationRunner
  now?: () => Date
  createId?: () => string
  archive?: (vaultPath: string, target: string) => Promise<unknown>
  flushFolder?: (folder: string) => Promise<void>
}

const run = promisify(execFile)

/** Of the disk itself, where a vault is all of one; only the system may read it. */
const SYSTEM_FOLDER = './lost+found'

/** The exit code of tar if files were saved, added or deleted meanwhile. The archive contains all other files. */
const CHANGED_MEANWHILE = 1

async function packVault(vaultPath: string, target: string): Promise<void> {
  const options = ['-czf', target, '--exclude', BACKUP_FOLDER, '--exclude', SYSTEM_FOLDER, '-C', vaultPath, '.']
  try {
    await run('tar', options, { timeout: LONGEST_RUN })
  } catch (error) {
    if ((error as ExecFileException).code !== CHANGED_MEANWHILE) throw error
  }
}

async function flush(path: string): Promise<void> {
  const handle = await open(path, 'r')
  try {
    await handle.sync()
  } finally {
    await handle.close()
  }
}

async function flushFolderToDisk(folder: string): Promise<void> {
  try {
    await flush(folder)
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? ''
    if (process.platform !== 'win32' || !['EACCES', 'EINVAL', 'EISDIR', 'EPERM'].includes(code)) throw error
  }
}

function isDue(last: string | null, now: number): boolean {
  const time = last ? Date.parse(last) : Number.NaN
  // If the clock was set back, the last backup may lie in the future, and there would be no new one for years.
  return Number.isNaN(time) || time > now || now - time >= INTERVAL
}

/** Keeps the newest one in any case: others may have later dates, from a clock that was wrong. */
async function removeOldArchives(folder: string, newest: string): Promise<void> {
  const others = (await readdir(folder)).filter((name) => isBackup(name) && name !== newest)
  for (const name of others
    .sort()
    .reverse()
    .slice(KEPT - 1))
    await rm(join(folder, name), { force: true }).catch(() => {})
}

async function packInto(
  vaultPath: string,
  folder: string,
  name: BackupName,
  options: VaultBackupOptions,
): Promise<void> {
  const { archive = packVault, flushFolder = flushFolderToDisk } = options
  await archive(vaultPath, name.temporaryPath)
  const handle = await open(name.temporaryPath, 'r')
  try {
    if ((await handle.stat()).size === 0) throw new Error('Backup archive is empty')
    await handle.sync()
  } finally {
    await handle.close()
  }
  await rename(name.temporaryPath, name.archivePath)
  await flushFolder(folder)
}

/**
 * Packs the vault into its own private folder, at most once in seven days, and keeps the newest two archives.
 * For use after a sync pass that went well: never throws, and returns false when it failed.
 */
export async function createWeeklyVaultBackup(vaultPath: string, options: VaultBackupOptions): Promise<boolean> {
  const { runner = sharedVaultOperationRunner, now = () => new Date(), createId = randomUUID } = options
  try {
    await runner.runExclusive(vaultPath, 'backup', async (key) => {
      const folder = join(vaultPath, BACKUP_FOLDER)
      // If the vault's disk was taken out, its folder must not be created again.
      assertVaultThere(vaultPath)
      await mkdir(folder, { recursive: true })
      removeStalePartials(folder)
      const start = now()
      const preference = `backup.lastWeekly.vault.${createHash('sha256').update(key).digest('hex')}`
      if (!isDue(options.getPreference(preference), start.getTime())) return
      const name = allocateBackupName(folder, start.toISOString().replace(/[:.]/g, '-'), createId)
      try {
        await packInto(vaultPath, folder, name, options)
        await options.setPreference(preference, now().toISOString())
        await removeOldArchives(folder, name.archiveName)
        console.log(`[backup] vault backup created: ${name.archiveName}`)
      } finally {
        await rm(name.temporaryPath, { force: true }).catch(() => {})
        releaseBackupName(name)
      }
    })
    return true
  } catch {
    console.warn('[backup] vault backup failed')
    return false
  }
}
