import { z } from 'zod'
import { toAbsoluteVaultPath } from '#shared/paths/index.ts'
import type { ConflictRecord, SyncBindingRef } from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'
import { isSyncPath } from '../moved-path.ts'
import type { NewConflict } from './types.ts'

/** The largest version that is shown for comparison. */
export const CONFLICT_COMPARE_MAX_BYTES = 1_048_576

export const OF_BINDING = 'local_vault_path = ? AND remote_vault_id = ?'
export const bindingParams = ({ localVaultPath, remoteVaultId }: SyncBindingRef) => [localVaultPath, remoteVaultId]

export const syncPathSchema = z.string().refine(isSyncPath)
export const idSchema = z.string().min(1)

const versionsSchema = z
  .object({
    originalPath: syncPathSchema,
    conflictCopyPath: syncPathSchema,
    originalKept: z.enum(['local', 'remote']),
    fileKind: z.enum(['text', 'binary']),
  })
  .refine(({ originalPath, conflictCopyPath }) => originalPath !== conflictCopyPath)

const recordSchema = z
  .object({
    id: idSchema,
    localVaultPath: idSchema,
    remoteVaultId: idSchema,
    status: z.enum(['unresolved', 'resolved']),
    resolution: z.enum(['mine', 'theirs', 'both', 'external']).nullable(),
    createdAt: z.int(),
    resolvedAt: z.int().nullable(),
    reviewedAt: z.int().nullable(),
  })
  .and(versionsSchema)
  .refine(({ status, resolution, resolvedAt, reviewedAt }) => {
    if (status === 'unresolved') return resolution === null && resolvedAt === null && reviewedAt === null
    return resolution !== null && resolvedAt !== null && (reviewedAt !== null || resolution === 'both')
  })

const COLUMNS = `id, local_vault_path AS localVaultPath, remote_vault_id AS remoteVaultId, original_path AS originalPath,
  conflict_copy_path AS conflictCopyPath, original_kept AS originalKept, file_kind AS fileKind, status, resolution,
  created_at AS createdAt, resolved_at AS resolvedAt, reviewed_at AS reviewedAt`

function check<Value>(schema: z.ZodType<Value>, value: unknown): Value {
  const checked = schema.safeParse(value)
  if (!checked.success) throw new Error('A conflict recovery record is invalid.', { cause: checked.error })
  return checked.data
}

export const checkNewConflict = (conflict: NewConflict): NewConflict => check(versionsSchema, conflict)

export async function readConflicts(db: Scope, binding: SyncBindingRef, condition: string): Promise<ConflictRecord[]> {
  const rows = await db.query(
    `SELECT ${COLUMNS} FROM sync_conflicts WHERE ${OF_BINDING} AND ${condition} ORDER BY created_at DESC`,
    bindingParams(binding),
  )
  return rows.map((row) => check(recordSchema, row))
}

export async function readConflict(db: Scope, binding: SyncBindingRef, id: string): Promise<ConflictRecord | null> {
  const [row] = await db.query(`SELECT ${COLUMNS} FROM sync_conflicts WHERE ${OF_BINDING} AND id = ?`, [
    ...bindingParams(binding),
    id,
  ])
  return row ? check(recordSchema, row) : null
}

export function checkBinding({ localVaultPath, remoteVaultId }: SyncBindingRef): void {
  const isSound = (text: string) => text !== '' && !/[\u0000-\u001f\u007f-\u009f]/.test(text)
  if (!isSound(localVaultPath) || !isSound(remoteVaultId)) throw new Error('An active sync binding is required.')
}

export const resolveBindingPath = ({ localVaultPath }: SyncBindingRef, path: string): string =>
  toAbsoluteVaultPath(localVaultPath, path)
