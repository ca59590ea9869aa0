import type { ItemCapture } from '../codecs/item-capture.ts'
import type { SyncChange } from '../protocol/index.ts'
import { captureIn } from './captures.ts'
import { ADVANCE_APPLIED, inRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { dueItems, insertOperation, newOperation, type NewOperation } from './outgoing.ts'

type Damaged = Pick<SyncChange, 'itemId' | 'revision'>

const passOver = (revision: number) => ({ sql: 'UPDATE sf_inbox SET applied=1 WHERE revision=?', params: [revision] })

/** Passes over a received version that can't be read, if a later one has come. Returns whether there was one. */
export const skipDamaged = (journal: JournalContext, run: RunToken, { itemId, revision }: Damaged): Promise<boolean> =>
  inRun(journal, run, async (tx) => {
    const [later] = await tx.query<{ revision: number }>(
      'SELECT revision FROM sf_inbox WHERE item_id=? AND applied=0 AND revision>? ORDER BY revision LIMIT 1',
      [itemId, revision],
    )
    if (!later) return false
    tx.finish([
      passOver(revision),
      {
        // Like the versions of a checkpoint, it may follow one that this device never had.
        sql: 'INSERT INTO sf_checkpoint_heads (revision, checkpoint_cursor) VALUES (?,?) ON CONFLICT DO NOTHING',
        params: [later.revision, later.revision],
      },
      { sql: ADVANCE_APPLIED },
    ])
    return true
  })

/**
 * Lets an edit be sent although the version before it can't be read. `known`, the last one that could be read, is published
 * once more before the edit. Whoever has the text of the damaged version takes that for a replay, sends the text again, and
 * merges the edit with it. On top of the damaged version, the edit would replace this text.
 */
export const sendOverDamaged = (
  journal: JournalContext,
  run: RunToken,
  { itemId, revision }: Damaged,
  { known, edited }: { known: ItemCapture; edited: ItemCapture },
  ids: Omit<NewOperation, 'itemId'>,
): Promise<void> =>
  inRun(journal, run, async (tx) => {
    await tx.run('UPDATE sf_items SET base_revision=?, attention=NULL WHERE item_id=?', [revision, itemId])
    await captureIn(journal, tx, itemId, 'file', known, true)
    const [item] = await dueItems(tx, [itemId])
    const { sql, params } = insertOperation(newOperation(journal, item!, { itemId, ...ids }))
    await tx.run(sql, params)
    await captureIn(journal, tx, itemId, 'file', edited, true)
    tx.finish([passOver(revision), { sql: ADVANCE_APPLIED }])
  })
