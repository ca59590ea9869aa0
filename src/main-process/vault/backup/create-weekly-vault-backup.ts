import { execFile, type ExecFileException, type ExecFileOptions } from 'node:child_process'
import { createHash, randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, open, readdir, rename, rm, statfs, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { DAY_MS } from '#shared/paths/index.ts'
import { assertVaultThere, BACKUP_MARK } from '../files/index.ts'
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
  /** Returns the files that it leaves out. */
  archive?: (vaultPath: string, target: string) => Promise<readonly string[]>
  /** After this time, in milliseconds, large files are left out. */
  longestRun?: number
  /** Called once for each vault. */
  onLeftOut?(files: readonly string[]): void
  flushFolder?: (folder: string) => Promise<void>
}

const run = promisify(execFile)

/** Sync leaves out larger files, too. */
const LARGE = '+10M'
/** In bytes, as `ulimit` counts. */
const BLOCK = 512
/** Of the disk itself, where a vault is all of one; only the system may read it. */
const SYSTEM_FOLDER = './lost+found'

/** The exit code of tar if files were saved, added or deleted meanwhile. The archive contains all other files. */
const CHANGED_MEANWHILE = 1

/** Packs the vault, and a mark by which a folder is known that a backup was unpacked into. */
async function packWithMark(
  vaultPath: string,
  target: string,
  { without = [], limit = '', ...options }: ExecFileOptions & { without?: readonly string[]; limit?: string },
) {
  const folder = await mkdtemp(join(tmpdir(), 'yorv-backup-'))
  const exclude = join(folder, 'exclude')
  try {
    await mkdir(dirname(join(folder, BACKUP_MARK)))
    await writeFile(join(folder, BACKUP_MARK), '')
    await writeFile(exclude, [SYSTEM_FOLDER, `./${BACKUP_MARK}`, ...without].join('\n'))
    const tar = ['-czf', target, '--exclude', BACKUP_FOLDER, '--anchored', '--no-wildcards', '-X', exclude]
    // The mark comes first, so that sync stops if the user unpacks the backup while the program runs.
    const all = ['-C', folder, BACKUP_MARK, '-C', vaultPath, '.']
    const packing = run('sh', ['-c', `${limit} exec tar "$@"`, 'tar', ...tar, ...all], options)
    // Otherwise it would go on for hours, beside that of the next start.
    const stop = () => void packing.child.kill()
    process.once('exit', stop)
    await packing.finally(() => process.off('exit', stop))
  } catch (error) {
    if ((error as ExecFileException).code !== CHANGED_MEANWHILE) throw error
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

async function findLargeFiles(vaultPath: string): Promise<string[]> {
  const leftOut = ['(', '-path', `./${BACKUP_FOLDER}`, '-o', '-path', SYSTEM_FOLDER, ')', '-prune']
  const places = ['.', ...leftOut, '-o', '-type', 'f', '-size', LARGE, '-print']
  const { stdout } = await run('find', places, { cwd: vaultPath, maxBuffer: Infinity })
  return stdout.split('\n').filter(Boolean)
}

/** Returns the files that it leaves out, as those of a very large vault would take hours each week. */
async function packVault(vaultPath: string, target: string, timeout = LONGEST_RUN): Promise<string[]> {
  try {
    await packWithMark(vaultPath, target, { timeout })
    return []
  } catch (error) {
    if (!(error as ExecFileException).killed) throw error
  }
  const large = await findLargeFiles(vaultPath)
  // It has all the time that it needs, but no more than half of the free space.
  const { bavail, bsize } = await statfs(vaultPath)
  const limit = `ulimit -f ${Math.floor((bavail * bsize) / 2 / BLOCK)};`
  await packWithMark(vaultPath, target, { without: large, limit })
  return large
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
): Promise<readonly string[]> {
  const {
    longestRun,
    archive = (...given) => packVault(...given, longestRun),
    flushFolder = flushFolderToDisk,
  } = options
  const leftOut = await archive(vaultPath, name.temporaryPath)
  const handle = await open(name.temporaryPath, 'r')
  try {
    if ((await handle.stat()).size === 0) throw new Error('Backup archive is empty')
    await handle.sync()
  } finally {
    await handle.close()
  }
  await rename(name.temporaryPath, name.archivePath)
  await flushFolder(folder)
  return leftOut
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
      const id = createHash('sha256').update(key).digest('hex')
      const preference = `backup.lastWeekly.vault.${id}`
      if (!isDue(options.getPreference(preference), start.getTime())) return
      const name = allocateBackupName(folder, start.toISOString().replace(/[:.]/g, '-'), createId)
      try {
        const leftOut = await packInto(vaultPath, folder, name, options)
        await options.setPreference(preference, now().toISOString())
        const toldBefore = `backup.leftOut.vault.${id}`
        if (leftOut.length && !options.getPreference(toldBefore)) {
          options.onLeftOut?.(leftOut)
          await options.setPreference(toldBefore, now().toISOString())
        }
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
