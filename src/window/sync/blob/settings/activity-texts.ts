import { dateFormat } from '#core/language/index.ts'
import type { SyncActivityEntry } from '#shared/sync/service/index.ts'
import { countText } from '../count-text.ts'
import type { SyncRunOutcome } from '../runs/run-outcome.ts'

const dayOfYear = dateFormat({ month: 'short', day: 'numeric', year: 'numeric' })

export function describeFailedResult(result: SyncRunOutcome | null, retrying: boolean) {
  if (!result || result.ok) return null
  const { error } = result
  return retrying
    ? {
        title: 'Retrying after sync failed',
        description:
          'The previous attempt failed. Yorv is retrying now, and will keep the failure visible until a run succeeds.',
        actionLabel: 'Retrying...',
        error,
        retrying,
      }
    : {
        title: 'Sync failed',
        description: 'The last attempt did not complete. Review the error below, then try again.',
        actionLabel: 'Try sync again',
        error,
        retrying,
      }
}

const RECOVERY_TEXTS: Partial<Record<string, string>> = {
  prepared: 'Recovery snapshot prepared before local changes',
  restored: 'Local files restored from recovery snapshot',
  cleared: 'Recovery snapshot removed safely',
  required: 'Recovery needs attention',
}

function describeRun({ uploaded, downloaded, deleted, autoMerged, failed, outcome }: SyncActivityEntry): string {
  const counts = Object.entries({ uploaded, downloaded, deleted, 'auto-merged': autoMerged, failed })
  const parts = counts.filter(([, count]) => count > 0).map(([name, count]) => `${count} ${name}`)
  return parts.join(', ') || (outcome === 'error' ? 'Sync failed' : 'Checked - no changes')
}

/** Returns a line for the activity log. */
export function describeSyncActivity(entry: SyncActivityEntry): string {
  const { occurrenceCount, pendingDeletionDecisions: decisions, conflicts, recoveryStatus } = entry
  switch (entry.kind) {
    case 'offline':
      return occurrenceCount > 1
        ? `Offline period - ${occurrenceCount} attempts`
        : 'Offline - changes will retry when connected'
    case 'quota':
      return 'Cloud storage was full'
    case 'canceled':
      return 'Sync canceled - unfinished changes will be checked next time'
    case 'deletion_review':
      return `${countText(decisions, 'deletion choice needs', 'deletion choices need')} review`
    case 'conflict':
      return `${countText(conflicts, 'conflict copy was', 'conflict copies were')} preserved`
    case 'recovery':
      return RECOVERY_TEXTS[recoveryStatus ?? ''] ?? 'Recovery state updated'
    default:
      return describeRun(entry)
  }
}

export interface ActivityDay {
  dayKey: string
  label: string
  entries: SyncActivityEntry[]
}

/** Groups the entries by the local calendar day, and keeps their order. */
export function groupActivityByDay(entries: readonly SyncActivityEntry[], now = new Date()): ActivityDay[] {
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  const days = new Map<string, ActivityDay>()
  for (const entry of entries) {
    const date = new Date(entry.createdAt)
    const dayKey = date.toDateString()
    let day = days.get(dayKey)
    if (!day) {
      const isToday = dayKey === now.toDateString()
      const isYesterday = dayKey === yesterday.toDateString()
      const label = isToday ? 'Today' : isYesterday ? 'Yesterday' : dayOfYear(date)
      day = { dayKey, label, entries: [] }
      days.set(dayKey, day)
    }
    day.entries.push(entry)
  }
  return [...days.values()]
}

export type SyncReviewPart = 'conflicts' | 'deletions' | 'trash' | 'recovery'

/** What of an entry the user may want to look at. */
export function syncReviewSummaryParts(entry: SyncActivityEntry): SyncReviewPart[] {
  const { conflicts, pendingDeletionDecisions, deleted, kind, recoveryStatus } = entry
  const parts: [SyncReviewPart, boolean][] = [
    ['conflicts', conflicts > 0],
    ['deletions', pendingDeletionDecisions > 0],
    ['trash', deleted > 0],
    ['recovery', kind === 'recovery' && recoveryStatus === 'required'],
  ]
  return parts.filter(([, isThere]) => isThere).map(([part]) => part)
}

const OUTCOME_COLORS: Record<SyncActivityEntry['outcome'], string> = {
  error: 'var(--danger)',
  warning: 'var(--warning)',
  info: 'var(--info)',
  success: 'var(--success)',
}

/** Returns the colour of the dot before an entry. */
export const syncActivityOutcomeColor = ({ outcome }: SyncActivityEntry): string => OUTCOME_COLORS[outcome]
