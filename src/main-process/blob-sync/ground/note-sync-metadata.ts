import { toAbsoluteVaultPath } from '#shared/paths/index.ts'
import type { FileMetadataRecord } from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'

const BUCKETS = ['inbox', 'active', 'idle'] as const

/** What the index knows of a note and other devices can't see in its file. */
export async function loadNoteSyncMetadata(
  db: Scope,
  vaultDir: string,
  path: string,
): Promise<Pick<FileMetadataRecord, 'createdAt' | 'lifecycleOverride' | 'quickCapture'>> {
  const [note] = await db.query<{ created: number | null; lifecycle_override: string | null; quick_capture: number }>(
    'SELECT created, lifecycle_override, quick_capture FROM notes WHERE path = ?',
    [toAbsoluteVaultPath(vaultDir, path)],
  )
  if (!note) return {}
  const lifecycleOverride = BUCKETS.find((bucket) => bucket === note.lifecycle_override)
  return {
    ...(note.created !== null && { createdAt: Number(note.created) }),
    ...(lifecycleOverride && { lifecycleOverride }),
    ...(note.quick_capture === 1 && { quickCapture: true }),
  }
}
