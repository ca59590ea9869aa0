import { FOUNDATION_SYNC_ENABLED } from '#settings/build-flags.ts'
import { SyncHealthPill } from './blob/sync-health-pill.tsx'
import { FoundationSyncBadge } from './screens/foundation-sync-badge.tsx'

/** The state of sync in the status line of notes, by the engine that this build uses. */
export default function SyncStatusBadge() {
  return FOUNDATION_SYNC_ENABLED ? <FoundationSyncBadge /> : <SyncHealthPill />
}
