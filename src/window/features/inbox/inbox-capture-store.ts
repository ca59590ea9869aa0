import { getRuntime } from '#core/context/index.ts'
import { findAppBridge, type RuntimeDatabase } from '#core/runtime/index.ts'
import type { Capture, CapturePreview, ClassifiedCapture } from './capture-types.ts'

export const INBOX_CAPTURE_CHANGED_EVENT = 'yorv:inbox-capture-changed'

/** Tells this window and all others that the table has changed. */
export function notifyInboxCapturesChanged(): void {
  if (typeof window === 'undefined') return
  window.dispatchEvent(new Event(INBOX_CAPTURE_CHANGED_EVENT))
  void findAppBridge()?.broadcastInboxCapturesChanged?.()
}

function sourceReference(object: Capture, preview: CapturePreview): string | null {
  if (object.kind === 'image') return object.imageRef
  return ('sourceUrl' in object ? object.sourceUrl : preview.sourceUrl) || null
}

/** What was captured before keeps its row, comes back from the background and is counted once more. */
const AGAIN = `UPDATE inbox_captures SET kind = ?, source = ?, raw_input = ?, title = ?, subtitle = ?, detail = ?,
  description = ?, source_url = ?, preview_json = ?, actions_json = ?, object_json = ?, state = 'active',
  last_seen_at = ?, capture_count = capture_count + 1, updated_at = ? WHERE canonical_id = ?`

const FIRST = `INSERT INTO inbox_captures (id, kind, source, raw_input, title, subtitle, detail, description, source_url,
  preview_json, actions_json, object_json, canonical_id, captured_at, last_seen_at, created_at, updated_at,
  metadata_json, state, capture_count) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, '{}', 'active', 1)`

export async function storeInboxCapture(
  { object, preview, actions, title }: ClassifiedCapture,
  db: RuntimeDatabase = getRuntime().adapters.db,
): Promise<void> {
  const { kind, source, rawInput, canonicalId, capturedAt } = object
  const now = Date.now()
  const values = [
    kind,
    source,
    rawInput,
    title,
    preview.subtitle,
    preview.detail,
    preview.description ?? null,
    sourceReference(object, preview),
    JSON.stringify(preview),
    JSON.stringify(actions),
    JSON.stringify(object),
  ]
  const { changes } = await db.run(AGAIN, [...values, capturedAt, now, canonicalId])
  if (!changes) {
    const id = `capture_${crypto.randomUUID()}`
    await db.run(FIRST, [id, ...values, canonicalId, capturedAt, capturedAt, now, now])
  }
  notifyInboxCapturesChanged()
}
