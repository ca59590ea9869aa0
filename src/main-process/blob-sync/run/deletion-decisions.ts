import {
  DELETION_RESOLUTIONS,
  type DeletionDecisionGroup,
  type DeletionResolution,
  type SyncBindingRef,
} from '#shared/sync/service/index.ts'
import { DELETION_EVIDENCE_COLUMNS } from '../../database/tables.ts'
import type { Scope } from '../../database/types.ts'
import type { DeletionDirection } from './types.ts'

export type { DeletionDecisionGroup, DeletionResolution } from '#shared/sync/service/index.ts'

/** What was known when the deletion was held back. A choice holds only for the evidence it was made on. */
export interface DeletionEvidence {
  logicalPath: string
  expectedLocalExists: boolean | null
  expectedLocalHash: string | null
  remoteBlobId: string | null
  remoteVersion: number | null
}

export interface DeletionDecisionRow extends DeletionEvidence {
  localVaultPath: string
  remoteVaultId: string
  direction: DeletionDirection
  status: 'pending' | 'resolution_requested'
  resolutionAction: DeletionResolution | null
  createdAt: number
  updatedAt: number
}

const EVIDENCE = DELETION_EVIDENCE_COLUMNS.map(([column]) => column)

const EVIDENCE_CHANGED = EVIDENCE.map((column) => `${column} IS NOT excluded.${column}`).join(' OR ')

const PERSIST = `INSERT INTO sync_deletion_decisions (local_vault_path, remote_vault_id, logical_path, direction, status,
    expected_local_exists, expected_local_hash, remote_blob_id, remote_version, created_at, updated_at)
  VALUES (?, ?, ?, ?, 'pending', ?, ?, ?, ?, ?, ?)
  ON CONFLICT (local_vault_path, remote_vault_id, logical_path, direction) DO UPDATE SET
    status = CASE WHEN ${EVIDENCE_CHANGED} THEN 'pending' ELSE status END,
    resolution_action = CASE WHEN ${EVIDENCE_CHANGED} THEN NULL ELSE resolution_action END,
    updated_at = CASE WHEN ${EVIDENCE_CHANGED} THEN excluded.updated_at ELSE updated_at END,
    ${EVIDENCE.map((column) => `${column} = excluded.${column}`).join(', ')}`

const OF_BINDING = 'local_vault_path = ? AND remote_vault_id = ?'

function normalizeLogicalPath(path: string): string {
  const segments = path.replaceAll('\\', '/').split('/').filter(Boolean)
  const isInvalid = path.includes('\0') || segments.length === 0 || segments.includes('.') || segments.includes('..')
  if (isInvalid) throw new Error('Invalid sync deletion decision path')
  return `/${segments.join('/')}`
}

const distinctPaths = (paths: readonly string[]) => [...new Set(paths.map(normalizeLogicalPath))].sort()

function toEvidence(item: string | DeletionEvidence): DeletionEvidence {
  if (typeof item === 'string') {
    return {
      logicalPath: normalizeLogicalPath(item),
      expectedLocalExists: null,
      expectedLocalHash: null,
      remoteBlobId: null,
      remoteVersion: null,
    }
  }
  const { remoteBlobId, remoteVersion, expectedLocalExists, expectedLocalHash } = item
  if (!remoteBlobId || !Number.isInteger(remoteVersion) || remoteVersion! < 0)
    throw new Error('Invalid sync deletion evidence')
  if (expectedLocalExists !== (expectedLocalHash !== null))
    throw new Error('Sync deletion evidence must include a hash exactly when the local file exists')
  return { ...item, logicalPath: normalizeLogicalPath(item.logicalPath) }
}

interface StoredRow {
  local_vault_path: string
  remote_vault_id: string
  logical_path: string
  direction: DeletionDirection
  status: DeletionDecisionRow['status']
  resolution_action: DeletionResolution | null
  expected_local_exists: number | null
  expected_local_hash: string | null
  remote_blob_id: string | null
  remote_version: number | null
  created_at: number
  updated_at: number
}

const toRow = (row: StoredRow): DeletionDecisionRow => ({
  localVaultPath: row.local_vault_path,
  remoteVaultId: row.remote_vault_id,
  logicalPath: row.logical_path,
  direction: row.direction,
  status: row.status,
  resolutionAction: row.resolution_action,
  expectedLocalExists: row.expected_local_exists === null ? null : row.expected_local_exists === 1,
  expectedLocalHash: row.expected_local_hash,
  remoteBlobId: row.remote_blob_id,
  remoteVersion: row.remote_version,
  createdAt: row.created_at,
  updatedAt: row.updated_at,
})

async function listRows(db: Scope, { localVaultPath, remoteVaultId }: SyncBindingRef): Promise<DeletionDecisionRow[]> {
  const rows = await db.query<StoredRow>(
    `SELECT * FROM sync_deletion_decisions WHERE ${OF_BINDING} ORDER BY direction, logical_path`,
    [localVaultPath, remoteVaultId],
  )
  return rows.map(toRow)
}

/** Deletions that wait for the user, and what the user has chosen for them. */
export const deletionDecisionStore = {
  listRows,

  async persistPending(
    db: Scope,
    { localVaultPath, remoteVaultId }: SyncBindingRef,
    direction: DeletionDirection,
    items: readonly (string | DeletionEvidence)[],
    now = Date.now(),
  ): Promise<void> {
    const byPath = new Map(items.map(toEvidence).map((evidence) => [evidence.logicalPath, evidence]))
    if (byPath.size === 0) return
    const sorted = [...byPath.values()].sort((a, b) => a.logicalPath.localeCompare(b.logicalPath))
    await db.transaction(async (scope) => {
      for (const { logicalPath, expectedLocalExists, expectedLocalHash, remoteBlobId, remoteVersion } of sorted) {
        const exists = expectedLocalExists === null ? null : Number(expectedLocalExists)
        await scope.run(PERSIST, [
          localVaultPath,
          remoteVaultId,
          logicalPath,
          direction,
          exists,
          expectedLocalHash,
          remoteBlobId,
          remoteVersion,
          now,
          now,
        ])
      }
    })
  },

  async listPending(db: Scope, binding: SyncBindingRef): Promise<DeletionDecisionGroup[]> {
    const groups = new Map<string, DeletionDecisionGroup>()
    for (const row of await listRows(db, binding)) {
      const { localVaultPath, remoteVaultId, direction, status, resolutionAction } = row
      const key = `${direction}:${status}:${resolutionAction ?? ''}`
      const group = groups.get(key) ?? {
        localVaultPath,
        remoteVaultId,
        direction,
        status,
        resolutionAction,
        paths: [],
        pathCount: 0,
      }
      group.pathCount = group.paths.push(row.logicalPath)
      groups.set(key, group)
    }
    return [...groups.values()]
  },

  /** Returns how many deletions were still waiting for this choice. */
  async requestResolution(
    db: Scope,
    { localVaultPath, remoteVaultId }: SyncBindingRef,
    direction: DeletionDirection,
    action: string,
    paths: readonly string[],
    now = Date.now(),
  ): Promise<number> {
    if (!DELETION_RESOLUTIONS[direction].some((allowed) => allowed === action))
      throw new Error(`Invalid ${direction} deletion resolution: ${action}`)
    const chosen = distinctPaths(paths)
    return db.transaction(async (scope) => {
      let changed = 0
      for (const path of chosen) {
        const { changes } = await scope.run(
          `UPDATE sync_deletion_decisions SET status = 'resolution_requested', resolution_action = ?, updated_at = ?
           WHERE ${OF_BINDING} AND direction = ? AND logical_path = ? AND status = 'pending'`,
          [action, now, localVaultPath, remoteVaultId, direction, path],
        )
        changed += changes
      }
      return changed
    })
  },

  async complete(
    db: Scope,
    { localVaultPath, remoteVaultId }: SyncBindingRef,
    direction: DeletionDirection,
    paths: readonly string[],
  ): Promise<void> {
    const done = distinctPaths(paths)
    if (done.length === 0) return
    await db.transaction(async (scope) => {
      for (const path of done) {
        await scope.run(
          `DELETE FROM sync_deletion_decisions WHERE ${OF_BINDING} AND direction = ? AND logical_path = ?`,
          [localVaultPath, remoteVaultId, direction, path],
        )
      }
    })
  },

  async move(
    db: Scope,
    { localVaultPath, remoteVaultId }: SyncBindingRef,
    moves: readonly { oldPath: string; newPath: string }[],
  ): Promise<void> {
    await db.transaction(async (scope) => {
      for (const { oldPath, newPath } of moves) {
        await scope.run(
          `UPDATE OR REPLACE sync_deletion_decisions SET logical_path = ? WHERE ${OF_BINDING} AND logical_path = ?`,
          [newPath, localVaultPath, remoteVaultId, oldPath],
        )
      }
    })
  },

  sameDeletionEvidence: (a: DeletionEvidence, b: DeletionEvidence): boolean =>
    a.expectedLocalExists === b.expectedLocalExists &&
    a.expectedLocalHash === b.expectedLocalHash &&
    a.remoteBlobId === b.remoteBlobId &&
    a.remoteVersion === b.remoteVersion,
}
