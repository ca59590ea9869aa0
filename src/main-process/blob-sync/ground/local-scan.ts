import type { FileInfo } from '#shared/channels'
import type { FileApi } from '#shared/files/index.ts'
import { foldPathText, forwardSlashPath, withoutClosingSlashes } from '#shared/paths/index.ts'
import { keepTurnShort } from '../../vault/files/index.ts'
import { keepProtection } from '../../vault/protection/index.ts'
import { contentHash } from './content-hash.ts'
import { isScanIncompleteReason, toSkipRecord, type SyncEligibilityPolicy } from './eligibility-policy.ts'
import type { LocalScanResult, LocalVaultFile } from './types.ts'

const READS_AT_A_TIME = 32
/** A file may change again within one tick of its clock, and its token would not tell. */
const SETTLED_MS = 2000

interface KnownFile {
  changeToken: string
  hash: string
  size: number
}

/** The files of the last scan by vault folder. Unchanged files are not read again. */
const knownFiles = new Map<string, Map<string, KnownFile>>()

interface ScanOptions {
  policy: SyncEligibilityPolicy
  signal?: AbortSignal
  /** Whether sync knows the file already: of two names that are one elsewhere, it goes on with that one. */
  isTracked?(path: string): Promise<boolean>
}

/** Finds every file of the vault that takes part in sync. Whatever it can't see makes the scan incomplete. */
export async function scanLocalVault(
  fs: FileApi,
  vaultDir: string,
  { policy, signal, isTracked }: ScanOptions,
): Promise<LocalScanResult> {
  const root = withoutClosingSlashes(forwardSlashPath(vaultDir))
  const known = knownFiles.get(root) ?? new Map<string, KnownFile>()
  const seen = new Map<string, KnownFile>()
  const result: LocalScanResult = { files: [], skipped: [], incompleteSubtrees: [], scanComplete: true }
  const logicalPathOf = ({ path }: Pick<FileInfo, 'path'>) =>
    `/${forwardSlashPath(path).slice(root.length).replace(/^\/+/, '')}`

  function leaveOut(path: string, reason: 'unreadable-directory' | 'symbolic-link'): void {
    result.skipped.push({ path, reason, side: 'local', scope: 'subtree' })
    result.incompleteSubtrees.push({ path, reason })
  }

  async function readFile(entry: FileInfo, path: string): Promise<LocalVaultFile | null> {
    let file = known.get(path)
    if (file?.changeToken !== entry.changeToken) {
      try {
        const content = await fs.readFileBytes(entry.path)
        file = { changeToken: entry.changeToken, hash: contentHash(content), size: content.length }
      } catch {
        result.skipped.push({ path, reason: 'unreadable-file', side: 'local', scope: 'path' })
        return null
      }
    }
    // The file may have grown since its folder was listed.
    const verdict = file.size === entry.size ? null : policy.evaluateFile(path, file.size)
    if (verdict && !verdict.eligible) {
      result.skipped.push(toSkipRecord(verdict, 'local', file.size))
      return null
    }
    if (Date.now() - entry.modified.getTime() > SETTLED_MS) seen.set(path, file)
    const { hash, size } = file
    return { path, hash, size, modifiedAt: entry.modified.getTime(), createdAt: entry.created.getTime() }
  }

  const awayDisks = new Set(((await fs.findAwayDisks?.(root)) ?? []).map((path) => logicalPathOf({ path })))
  for (const path of awayDisks) leaveOut(path, 'unreadable-directory')

  async function scanFolder(folder: string, logicalPath: string): Promise<void> {
    signal?.throwIfAborted()
    if (awayDisks.has(logicalPath)) return
    let entries: FileInfo[]
    try {
      // Else a folder that is being protected would seem to have lost many notes.
      entries = await keepProtection([folder], () => fs.readdir(folder))
    } catch {
      leaveOut(logicalPath, 'unreadable-directory')
      return
    }
    const files: [entry: FileInfo, path: string][] = []
    const folders: [folder: string, path: string][] = []
    for (const entry of entries) {
      const path = logicalPathOf(entry)
      if (entry.isSymbolicLink) {
        leaveOut(path, 'symbolic-link')
        continue
      }
      const verdict = entry.isDirectory ? policy.evaluateDirectory(path) : policy.evaluateFile(path, entry.size)
      if (verdict.eligible) {
        if (entry.isDirectory) folders.push([entry.path, path])
        else files.push([entry, path])
        continue
      }
      result.skipped.push(toSkipRecord(verdict, 'local', entry.size))
      if (entry.isDirectory && isScanIncompleteReason(verdict.reason))
        result.incompleteSubtrees.push({ path: verdict.path, reason: verdict.reason })
    }
    for (let start = 0; start < files.length; start += READS_AT_A_TIME) {
      signal?.throwIfAborted()
      const group = files.slice(start, start + READS_AT_A_TIME)
      const read = await Promise.all(group.map(([entry, path]) => readFile(entry, path)))
      result.files.push(...read.filter((file) => file !== null))
    }
    for (const [below, path] of folders) await scanFolder(below, path)
  }

  await scanFolder(vaultDir, '/')
  signal?.throwIfAborted()
  await leaveOutSameNames(result, isTracked)
  knownFiles.set(root, seen)
  result.scanComplete =
    result.incompleteSubtrees.length === 0 && !result.skipped.some(({ reason }) => isScanIncompleteReason(reason))
  return result
}

/**
 * If the names of several files are the same on some devices, only one of the files takes part. The others wait until
 * the user renames them.
 */
async function leaveOutSameNames(result: LocalScanResult, isTracked: ScanOptions['isTracked']): Promise<void> {
  const byName = new Map<string, string>()
  const leftOut = new Map<string, string>()
  for (const { path } of result.files) {
    await keepTurnShort()
    const name = foldPathText(path)
    const other = byName.get(name)
    if (other === undefined) {
      byName.set(name, path)
      continue
    }
    const [first, second] = [other, path].sort() as [string, string]
    const kept = (await isTracked?.(second)) && !(await isTracked!(first)) ? second : first
    byName.set(name, kept)
    leftOut.set(kept === first ? second : first, name)
  }
  if (leftOut.size === 0) return
  result.files = result.files.filter(({ path }) => !leftOut.has(path))
  for (const [path, name] of leftOut)
    result.skipped.push({ path, reason: 'same-name', side: 'local', scope: 'path', sameAs: byName.get(name)! })
}
