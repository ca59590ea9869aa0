import { hashSyncPath } from '../run/sync-path-hash.ts'
import type { ConflictResolution, LocalFileChange, ResolutionAuditEntry } from '../run/types.ts'

export type ResolutionLog = ReturnType<typeof createResolutionLog>

/** What the conflicts of a run came to. */
export function createResolutionLog(audit: ResolutionAuditEntry[]) {
  return {
    conflictsResolved: [] as ConflictResolution[],
    autoMerged: [] as string[],
    localFileChanges: [] as LocalFileChange[],
    report(path: string, entry: Omit<ResolutionAuditEntry, 'pathHash' | 'timestamp' | 'sourcePhase'>): void {
      audit.push({ pathHash: hashSyncPath(path), ...entry, timestamp: Date.now(), sourcePhase: 'resolve-conflicts' })
    },
  }
}

/** In the place of a new copy's reason and action. */
export const REUSED_COPY = { reason: 'same_content_conflict_copy_exists', action: 'existing_conflict_copy_reused' }
