import { inRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { hasPendingOperation, IS_CHANGED, isInReview, ITEMS_WITH_BASE } from './local-changes.ts'

/** The path and state of a file, without its content. */
export interface FileHead {
  itemId: string
  /** Null for a deleted file. */
  metadataCiphertext: string | null
  /** The cloud vault has this very version. */
  isSettled: boolean
  /** Whether the file has a conflict that only the user can settle. */
  needsUser: boolean
}

interface HeadRow {
  item_id: string
  metadata_ciphertext: string | null
  isSettled: 0 | 1
  needsUser: 0 | 1
}

/** Returns all files, or those of the given items. */
export const fileHeads = (journal: JournalContext, run: RunToken, itemIds?: readonly string[]): Promise<FileHead[]> =>
  inRun(journal, run, async (tx) => {
    const rows = await tx.query<HeadRow>(
      `SELECT i.item_id, v.metadata_ciphertext,
        i.base_revision>0 AND i.attention IS NULL AND NOT (${IS_CHANGED}) AND NOT ${hasPendingOperation('i.item_id')}
          AS isSettled,
        i.attention IS NOT NULL OR ${isInReview('i.item_id')} AS needsUser
      FROM ${ITEMS_WITH_BASE} WHERE i.item_type='file' AND i.superseded_by IS NULL
        ${itemIds ? 'AND i.item_id IN (SELECT value FROM json_each(?))' : ''}`,
      itemIds ? [JSON.stringify(itemIds)] : [],
    )
    return rows.map((row) => ({
      itemId: row.item_id,
      metadataCiphertext: row.metadata_ciphertext,
      isSettled: row.isSettled === 1,
      needsUser: row.needsUser === 1,
    }))
  })
