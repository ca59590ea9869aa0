import { groupBy } from '#shared/group-by.ts'
import type { SyncBindingRef } from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'
import {
  deletionDecisionStore,
  type DeletionDecisionRow,
  type DeletionEvidence,
  type DeletionResolution,
} from './deletion-decisions.ts'
import type { DeletionDecisionSummary, DeletionDirection, SyncRunEffect } from './types.ts'

const DIRECTIONS: readonly DeletionDirection[] = ['local-to-cloud', 'cloud-to-local']

export type RunDecisions = ReturnType<typeof createRunDecisions>

/**
 * The held deletions as one run sees them. Once the store fails, the run asks and carries out nothing more that needs
 * it: such deletions wait for a later run.
 */
export function createRunDecisions(db: Scope, binding: SyncBindingRef, addEffect: (effect: SyncRunEffect) => void) {
  let rows: DeletionDecisionRow[] = []
  let isAvailable = true
  const warned = new Set<DeletionDirection>()

  async function attempt(directions: readonly DeletionDirection[], work: () => Promise<void>): Promise<void> {
    if (!isAvailable) return
    try {
      await work()
    } catch (error) {
      console.error('[sync] deletion decisions are unavailable:', error)
      isAvailable = false
      for (const direction of directions) {
        if (warned.has(direction)) continue
        warned.add(direction)
        addEffect({
          type: 'sync-warning',
          code: 'delete-decision-persistence-failed',
          message: `Deferred ${direction} deletion because its decision could not be saved.`,
        })
      }
    }
  }
  const reread = async () => {
    rows = await deletionDecisionStore.listRows(db, binding)
  }
  const refresh = () => attempt(DIRECTIONS, reread)
  const requestedAction = (row: DeletionDecisionRow | undefined): DeletionResolution | null =>
    isAvailable && row?.status === 'resolution_requested' ? row.resolutionAction : null

  return {
    refresh,
    requestedAction,

    byPath: (direction: DeletionDirection): Map<string, DeletionDecisionRow> =>
      new Map(rows.filter((row) => row.direction === direction).map((row) => [row.logicalPath, row])),

    pathsToResolve: (action: DeletionResolution): string[] =>
      rows.filter((row) => requestedAction(row) === action).map(({ logicalPath }) => logicalPath),

    hold: (direction: DeletionDirection, items: readonly (string | DeletionEvidence)[]) =>
      attempt([direction], async () => {
        if (items.length === 0) return
        await deletionDecisionStore.persistPending(db, binding, direction, items)
        await reread()
      }),

    complete: (direction: DeletionDirection, paths: readonly string[]) =>
      attempt([direction], async () => {
        const stored = new Set(rows.filter((row) => row.direction === direction).map(({ logicalPath }) => logicalPath))
        const settled = paths.filter((path) => stored.has(path))
        if (settled.length === 0) return
        await deletionDecisionStore.complete(db, binding, direction, settled)
        await reread()
      }),

    /** The user may rename files that still wait for an answer. */
    follow: (moves: readonly { oldPath: string; newPath: string }[]) =>
      attempt(DIRECTIONS, async () => {
        const waiting = new Set(rows.map(({ logicalPath }) => logicalPath))
        if (!moves.some(({ oldPath }) => waiting.has(oldPath))) return
        await deletionDecisionStore.move(db, binding, moves)
        await reread()
      }),

    /** Reports which deletions still wait, at the end of the run. */
    async summarize(): Promise<DeletionDecisionSummary> {
      await refresh()
      if (isAvailable) {
        const groups = groupBy(rows, ({ direction, status }) => `${direction} ${status}`)
        for (const group of groups.values()) {
          const { direction, status } = group[0]!
          const paths = group.map(({ logicalPath }) => logicalPath)
          addEffect({ type: 'sync-delete-decision-pending', direction, status, pathCount: paths.length, paths })
        }
      }
      return {
        pendingCount: rows.length,
        resolutionRequestedCount: rows.filter(({ status }) => status === 'resolution_requested').length,
        converged: isAvailable && rows.length === 0,
        available: isAvailable,
        ...(!isAvailable && { blockedReason: 'persistence-unavailable' }),
      }
    },
  }
}
