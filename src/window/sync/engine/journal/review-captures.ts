import type { Scope } from '#shared/database/index.ts'
import { hasBody, withoutBody } from '#shared/sync/journal-schema.ts'
import { isUuidV4 } from '#shared/sync/binding/index.ts'
import type { ItemCapture } from '../codecs/item-capture.ts'
import { isSha256Hex, type PathClaim } from '../protocol/index.ts'
import { version } from './captures.ts'
import { inRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import type { ApplyObservationRow } from './rows.ts'
import { captureFromRow, deserialize, type JournalCapture } from './stored-capture.ts'

export const INTENT_CAPTURES = ['before_json', 'target_before_json', 'merged_json'] as const

/** The captures that the plan of a resolution can hold: at most eight files change. */
export const PLAN_CAPTURES: readonly string[] = [
  '$.primary',
  '$.copy.capture',
  ...Array.from({ length: 8 }, (_, index) => [`$.changes[${index}].before`, `$.changes[${index}].after`]).flat(),
]

/** Says where the content of a version is stored. */
export type ReviewCaptureRef =
  | { table: 'incoming'; revision: number }
  | { table: 'version'; itemId: string; generation: number }
  | { table: 'intent'; id: string; field: (typeof INTENT_CAPTURES)[number] }
  | { table: 'observation'; id: string; location: ApplyObservationRow['location']; fingerprint: string }
  | { table: 'resolution'; id: string; path: string }

/** A stored version without its content. */
export type MetadataCapture =
  | { kind: 'delete'; ref: ReviewCaptureRef }
  | {
      kind: 'put'
      fingerprint: string
      metadataCiphertext: string
      pathClaim: PathClaim | null
      ref: ReviewCaptureRef
    }

/** The capture text in a column, cut to what stands beside the content: that can have megabytes. */
export const headOf = (capture: string) => `iif(${hasBody(capture)},${withoutBody(capture)},${capture})`

export function metadataCapture(head: string, ref: ReviewCaptureRef): MetadataCapture {
  const { kind, fingerprint, metadata, pathClaim, body } = JSON.parse(head) as JournalCapture
  if (kind === 'delete') return { kind, ref }
  assertJournal(!body, 'unexpected-review-body')
  assertJournal(kind === 'put' && isSha256Hex(fingerprint) && typeof metadata === 'string', 'damaged-snapshot')
  return { kind, fingerprint, metadataCiphertext: metadata, pathClaim, ref }
}

type TextRef = Exclude<ReviewCaptureRef, { table: 'version' }>

async function storedText(tx: Scope, itemId: string, caseId: string, ref: TextRef): Promise<string | null> {
  const read = async (sql: string, params: (string | number)[]) =>
    (await tx.query<{ text: string | null }>(sql, params))[0]?.text ?? null
  switch (ref.table) {
    case 'incoming':
      return read('SELECT capture_json AS text FROM sf_incoming WHERE revision=? AND item_id=?', [ref.revision, itemId])
    case 'intent':
      assertJournal(ref.id === caseId && INTENT_CAPTURES.includes(ref.field), 'review-capture-mismatch')
      return read(`SELECT ${ref.field} AS text FROM sf_apply_intents WHERE id=?`, [caseId])
    case 'observation':
      assertJournal(ref.id === caseId, 'review-capture-mismatch')
      return read(
        'SELECT capture_json AS text FROM sf_apply_observations WHERE intent_id=? AND location=? AND fingerprint=?',
        [caseId, ref.location, ref.fingerprint],
      )
    case 'resolution':
      assertJournal(PLAN_CAPTURES.includes(ref.path), 'review-capture-mismatch')
      return read('SELECT json_extract(plan_json,?) AS text FROM sf_resolutions WHERE id=? AND case_id=?', [
        ref.path,
        ref.id,
        caseId,
      ])
    default:
      assertJournal(false, 'missing-review-capture')
  }
}

/** The whole version that the metadata of a case refers to. */
export async function reviewCapture(
  journal: JournalContext,
  run: RunToken,
  caseId: string,
  expected: MetadataCapture,
): Promise<ItemCapture> {
  assertJournal(isUuidV4(caseId), 'invalid-review-id')
  const { ref } = expected
  const capture = await inRun(journal, run, async (tx) => {
    const [intent] = await tx.query<{ item_id: string }>('SELECT item_id FROM sf_apply_intents WHERE id=?', [caseId])
    assertJournal(intent, 'review-not-active')
    if (ref.table === 'version') {
      assertJournal(ref.itemId === intent.item_id, 'review-capture-mismatch')
      return captureFromRow(journal, await version(tx, ref.itemId, ref.generation))
    }
    const text = await storedText(tx, intent.item_id, caseId, ref)
    assertJournal(text !== null, 'missing-review-capture')
    return deserialize(journal, text)
  })
  const isSame =
    capture.kind === 'put' && expected.kind === 'put'
      ? capture.fingerprint === expected.fingerprint &&
        capture.metadataCiphertext === expected.metadataCiphertext &&
        JSON.stringify(capture.pathClaim) === JSON.stringify(expected.pathClaim)
      : capture.kind === expected.kind
  assertJournal(isSame, 'review-capture-mismatch')
  return capture
}
