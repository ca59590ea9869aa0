import { isSetUp } from './control.ts'
import type { JournalContext } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import { IS_CHANGED, isPostponed, ITEMS_WITH_BASE } from './local-changes.ts'
import type { ControlRow, ItemRow } from './rows.ts'

export interface JournalStatus {
  mode: ControlRow['mode']
  setup: ControlRow['setup_state']
  received: number
  applied: number
  observed: number
  /** The service has been asked at least once. */
  checked: boolean
  /** Items whose current version the cloud vault lacks, without the postponed ones. */
  localPending: number
  transfersPending: number
  /** Items that the service refused or that wait for the user. */
  attention: number
  conflicts: number
  /** Why sending is held up as a whole. */
  blockedReason: ItemRow['attention']
  caughtUp: boolean
}

type Counts = Pick<JournalStatus, 'localPending' | 'transfersPending' | 'attention' | 'conflicts' | 'blockedReason'>

/** Sets the items that are neither sent nor applied until the next call. The journal forgets them when it is closed. */
export function postpone(journal: JournalContext, itemIds: readonly string[]): void {
  journal.postponed = itemIds
}

export async function status({ db, postponed }: JournalContext): Promise<JournalStatus> {
  const [row] = await db.query<ControlRow & Counts>(
    `SELECT *,
      (SELECT count(*) FROM ${ITEMS_WITH_BASE} WHERE i.superseded_by IS NULL AND ${IS_CHANGED}
        AND NOT ${isPostponed('i.item_id')}) AS localPending,
      (SELECT count(*) FROM sf_operations o WHERE state='pending'
        AND NOT ${isPostponed('o.item_id')}) AS transfersPending,
      (SELECT count(*) FROM (SELECT item_id FROM sf_items WHERE attention IS NOT NULL
        UNION SELECT item_id FROM sf_apply_intents WHERE state='review')) AS attention,
      (SELECT count(DISTINCT item_id) FROM sf_apply_intents WHERE state='review') AS conflicts,
      (SELECT attention FROM sf_items WHERE attention NOT IN ('stale_revision','path_occupied')
        ORDER BY attention='quota_exceeded' DESC, item_id LIMIT 1) AS blockedReason
    FROM sf_control`,
    Array(2).fill(JSON.stringify(postponed)),
  )
  assertJournal(row, 'missing-control')
  const { received_cursor: received, applied_cursor: applied, observed_head: observed } = row
  const { localPending, transfersPending, attention, conflicts, blockedReason } = row
  const checked = row.has_checked === 1
  const hasWork = localPending + transfersPending + attention + postponed.length > 0
  return {
    mode: row.mode,
    setup: row.setup_state,
    received,
    applied,
    observed,
    checked,
    localPending,
    transfersPending,
    attention,
    conflicts,
    blockedReason,
    caughtUp:
      row.mode === 'active' && isSetUp(row) && checked && applied === received && received >= observed && !hasWork,
  }
}
