import { randomUUID } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { z } from 'zod'
import { forwardSlashPath } from '#shared/paths/index.ts'
import type { BindingEndpoint } from '#shared/sync/service/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { sharedVaultOperationRunner } from '../../vault/backup/index.ts'

const RECOVERY_ARTIFACT_FILE = 'journal.json'

const count = z.int().nonnegative()
const text = z.string().min(1)
const artifactSchema = z.looseObject({
  version: z.literal(1),
  recoveryId: text,
  setupFingerprint: z.string().regex(/^[0-9a-f]{64}$/i),
  status: z.enum(['snapshot_ready', 'restore_in_progress', 'restored', 'restore_failed', 'cleanup_failed']),
  snapshot: z.looseObject({
    digest: text,
    fileCount: count,
    directoryCount: count,
    symlinkCount: count,
    totalBytes: count,
  }),
  createdAt: count,
  updatedAt: count,
  lastError: z.string().optional(),
})

type WholeTreeRecoveryArtifact = z.output<typeof artifactSchema>

export interface RecoveryCleanupResult {
  ok: boolean
  status: 'not_available' | 'cleanup_failed'
  recoveryId?: string
  error?: string
}

type Setup = BindingEndpoint & { id: string }

const setupFingerprint = ({ id, localPath, remoteVaultId }: Setup) =>
  sha256Hex(`${id}\0${forwardSlashPath(resolve(localPath))}\0${remoteVaultId}`)

async function readRecoveryArtifact(directory: string): Promise<WholeTreeRecoveryArtifact | null> {
  try {
    return artifactSchema.parse(JSON.parse(await readFile(join(directory, RECOVERY_ARTIFACT_FILE), 'utf8')))
  } catch {
    return null
  }
}

async function writeRecoveryArtifact(directory: string, record: WholeTreeRecoveryArtifact): Promise<void> {
  const path = join(directory, RECOVERY_ARTIFACT_FILE)
  const temporary = `${path}.${randomUUID()}.tmp`
  try {
    await writeFile(temporary, JSON.stringify(record), { mode: 0o600 })
    await rename(temporary, path)
  } finally {
    await rm(temporary, { force: true }).catch(() => {})
  }
}

function recoveryFailureMessage(failure: unknown): string {
  const { code, name } = failure instanceof Error ? (failure as NodeJS.ErrnoException) : {}
  const token = [code, name].find((part) => typeof part === 'string' && /^[A-Za-z0-9_:-]{1,80}$/.test(part))
  return `Recovery operation failed (${token ?? 'RecoveryError'}).`
}

/**
 * Manages the copies that earlier versions made of a folder for its first connection. They are deleted together with
 * the connection's setup.
 */
export const createWholeTreeRecovery = (recoveryRoot: string, now: () => number = Date.now) => ({
  /** Leaves what it can't account for, and says so. */
  async removeArtifact(setup: Setup): Promise<RecoveryCleanupResult> {
    const directory = join(recoveryRoot, sha256Hex(setup.id))
    if (!lstatSync(directory, { throwIfNoEntry: false })) return { ok: true, status: 'not_available' }
    return sharedVaultOperationRunner.runExclusive(setup.localPath, 'recovery_cleanup', async () => {
      const artifact = await readRecoveryArtifact(directory)
      if (!artifact) return { ok: false, status: 'cleanup_failed', error: 'Legacy recovery evidence requires review.' }
      if (artifact.setupFingerprint.toLowerCase() !== setupFingerprint(setup))
        throw new Error('sync recovery artifact does not match the pending setup')
      const { recoveryId } = artifact
      const failed = (lastError: string): WholeTreeRecoveryArtifact => ({
        ...artifact,
        status: 'cleanup_failed',
        updatedAt: now(),
        lastError,
      })
      await writeRecoveryArtifact(directory, failed('Recovery cleanup is pending.'))
      try {
        await rm(directory, { recursive: true })
        return { ok: true, status: 'not_available', recoveryId }
      } catch (error) {
        const message = recoveryFailureMessage(error)
        await writeRecoveryArtifact(directory, failed(message)).catch(() => {})
        return { ok: false, status: 'cleanup_failed', recoveryId, error: message }
      }
    })
  },
})
