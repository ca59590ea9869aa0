import type { Scope } from '#shared/database/index.ts'
import { IS_OPEN_APPLY } from './local-changes.ts'

const MOST_WAITING = 20

/**
 * While a conflict is open, another device may change the file hundreds of times, which would be too many versions to
 * show. Keeps the change that caused the conflict and the latest ones, and skips those in between, which the other
 * device has replaced itself. Changes nothing while a choice of the user is being carried out.
 */
export async function skipOutdated(tx: Scope, itemIds: readonly string[]): Promise<void> {
  await tx.run(
    `UPDATE sf_inbox SET applied=1 WHERE applied=0 AND item_id IN (SELECT value FROM json_each(?))
      AND revision>(SELECT a.revision FROM sf_apply_intents a
        WHERE a.item_id=sf_inbox.item_id AND ${IS_OPEN_APPLY} AND a.state='review'
        AND NOT EXISTS(SELECT 1 FROM sf_resolutions r WHERE r.case_id=a.id AND r.state='prepared'))
      AND revision<=(SELECT later.revision FROM sf_inbox later WHERE later.item_id=sf_inbox.item_id AND later.applied=0
        ORDER BY later.revision DESC LIMIT 1 OFFSET ?)`,
    [JSON.stringify(itemIds), MOST_WAITING],
  )
}
