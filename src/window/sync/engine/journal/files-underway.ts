import { queryInRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { hasPendingOperation, IS_CHANGED, ITEMS_WITH_BASE } from './local-changes.ts'

export interface FileUnderway {
  itemId: string
  metadataCiphertext: string
}

/** Returns the files that wait to be sent, in the order in which they were captured, or those after the `last` one. */
export const filesToSend = (
  journal: JournalContext,
  run: RunToken,
  last = 0,
): Promise<(FileUnderway & { number: number })[]> =>
  queryInRun(
    journal,
    run,
    `SELECT i.item_id AS itemId, v.metadata_ciphertext AS metadataCiphertext, v.rowid AS number FROM ${ITEMS_WITH_BASE}
    WHERE i.item_type='file' AND i.superseded_by IS NULL AND v.kind='put' AND v.rowid>?
      AND (${IS_CHANGED} OR ${hasPendingOperation('i.item_id')}) ORDER BY v.rowid`,
    [last],
  )

/** Returns the received files that wait to be applied. */
export const filesToApply = (journal: JournalContext, run: RunToken): Promise<FileUnderway[]> =>
  queryInRun(
    journal,
    run,
    `SELECT c.item_id AS itemId, c.change_json->>'$.metadataCiphertext' AS metadataCiphertext FROM sf_inbox c
    WHERE c.applied=0 AND c.change_json->>'$.itemType'='file' AND c.change_json->>'$.kind'='put'`,
    [],
  )
