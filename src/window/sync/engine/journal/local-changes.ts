/** Items with their current version `v` and with the version that they build on, `own` or `received`. */
export const ITEMS_WITH_BASE = `sf_items i
  JOIN sf_versions v ON v.item_id=i.item_id AND v.generation=i.generation
  LEFT JOIN sf_versions own ON own.item_id=i.item_id AND own.generation=i.base_generation
  LEFT JOIN sf_incoming received ON i.base_generation IS NULL AND received.revision=i.base_remote_revision`

/** Whether the cloud vault lacks the current version. Of what this device has sent last, no version needs to be read. */
export const IS_CHANGED = `i.base_generation IS NOT i.generation AND CASE i.base_revision WHEN 0 THEN v.kind='put'
  ELSE v.kind IS NOT coalesce(own.kind,received.kind)
    OR v.fingerprint IS NOT coalesce(own.fingerprint,received.fingerprint) END`

/** Takes the postponed items as a JSON list. */
export const isPostponed = (itemId: string) => `${itemId} IN (SELECT value FROM json_each(?))`

/** SQLite uses the index of the open intents only in statements with these very words. */
export const IS_OPEN_APPLY = "a.state IN ('prepared','review')"

export const hasOpenApply = (itemId: string) =>
  `EXISTS(SELECT 1 FROM sf_apply_intents a WHERE a.item_id=${itemId} AND ${IS_OPEN_APPLY})`

/** Whether a received change of the item waits for the user. */
export const isInReview = (itemId: string) =>
  `EXISTS(SELECT 1 FROM sf_apply_intents a WHERE a.item_id=${itemId} AND ${IS_OPEN_APPLY} AND a.state='review')`

export const hasPendingOperation = (itemId: string) =>
  `EXISTS(SELECT 1 FROM sf_operations o WHERE o.item_id=${itemId} AND o.state='pending')`
