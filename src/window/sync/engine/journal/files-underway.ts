import { queryInRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { hasPendingOperation, IS_CHANGED, ITEMS_WITH_BASE } from './local-changes.ts'

/** A file that waits to be sent, or was received and waits to be applied. */
export interface FileUnderway {
  itemId: string
  metadataCiphertext: string
}

export const filesUnderway = (journal: JournalContext, run: RunToken): Promise<FileUnderway[]> =>
  queryInRun<FileUnderway>(
    journal,
    run,
    `SELECT i.item_id AS itemId, v.metadata_ciphertext AS metadataCiphertext FROM ${ITEMS_WITH_BASE}
    WHERE i.item_type='file' AND i.superseded_by IS NULL AND v.kind='put'
      AND (${IS_CHANGED} OR ${hasPendingOperation('i.item_id')})
    UNION ALL
    SELECT c.item_id, c.change_json->>'$.metadataCiphertext' FROM sf_inbox c
    WHERE c.applied=0 AND c.change_json->>'$.itemType'='file' AND c.change_json->>'$.kind'='put'`,
    [],
  )
