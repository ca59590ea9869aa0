import { FoundationRecordError } from '#shared/sync/items/index.ts'
import type { RecordKind } from '#shared/sync/projections.ts'
import { hasExactFields, isIntegerIn } from '../protocol/index.ts'
import { fieldSchema, isRecordKind, type RecordValue, validateRecordValue } from './record-schemas.ts'

const RECORD_FORMAT = 'yorv-sync-record/1'
export const MAX_RECORD_BYTES = 65_536
const MAX_KEY_BYTES = 2048

/** Such as a setting or column, in any version of the program. */
const FIELD_NAME = /^[a-z][\w.-]{0,255}$/i

/** A value, and the time in milliseconds at which a device set it. */
export interface FieldEntry {
  v: RecordValue
  t: number
}

/** An inbox capture or the portable settings. */
export interface RecordDocument {
  format: typeof RECORD_FORMAT
  kind: RecordKind
  key: string
  fields: Record<string, FieldEntry>
}

export type RowValues = Record<string, RecordValue>

function fail(code: string): never {
  throw new FoundationRecordError(code)
}

const byteLength = (text: string) => new TextEncoder().encode(text).length
const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const entryOf = (fields: Record<string, FieldEntry>, name: string) =>
  Object.hasOwn(fields, name) ? fields[name]! : null

export function validateRecord(value: unknown): RecordDocument {
  if (!hasExactFields(value, ['format', 'kind', 'key', 'fields'])) return fail('invalid-record')
  const { format, kind, key, fields } = value
  if (format !== RECORD_FORMAT) return fail('invalid-record')
  if (!isRecordKind(kind)) return fail('unknown-record-kind')
  if (typeof key !== 'string' || !key || byteLength(key) > MAX_KEY_BYTES) return fail('invalid-record-key')
  if (!isRecord(fields)) return fail('invalid-record-fields')
  const entries = Object.entries(fields).map(([name, entry]): [string, FieldEntry] => {
    if (!FIELD_NAME.test(name) || !hasExactFields(entry, ['v', 't'])) return fail('invalid-record-field')
    const { v, t } = entry
    const schema = fieldSchema(kind, name)
    // A later version may have more fields. They are carried along, whatever they hold.
    if (!isIntegerIn(t, 0) || (schema && !validateRecordValue(schema, v))) return fail('invalid-record-value')
    return [name, { v: v as RecordValue, t }]
  })
  return { format, kind, key, fields: Object.fromEntries(entries) }
}

/** The one text of a record, alike on all devices. */
export function canonicalRecordJson(record: RecordDocument): string {
  const { format, kind, key, fields } = validateRecord(record)
  const sorted = Object.fromEntries(
    Object.keys(fields)
      .sort()
      .map((name) => [name, fields[name]]),
  )
  const text = JSON.stringify({ format, kind, key, fields: sorted })
  return byteLength(text) <= MAX_RECORD_BYTES ? text : fail('record-too-large')
}

/** Above 0 when the first entry wins. Devices agree without knowing each other. */
function compareFieldEntries(a: FieldEntry, b: FieldEntry): number {
  if (a.t !== b.t) return a.t - b.t
  const [first, second] = [JSON.stringify(a.v), JSON.stringify(b.v)]
  return first === second ? 0 : first > second ? 1 : -1
}

function mergeEntries(local: FieldEntry, remote: FieldEntry, takesSmaller: boolean): FieldEntry {
  if (takesSmaller) {
    return { v: String(local.v) <= String(remote.v) ? local.v : remote.v, t: Math.max(local.t, remote.t) }
  }
  return { ...(compareFieldEntries(local, remote) >= 0 ? local : remote) }
}

/** Field by field, so that changes of different fields on two devices both remain. */
export function mergeRecords(local: RecordDocument | null, remote: RecordDocument | null): RecordDocument | null {
  if (!local || !remote) return local ?? remote
  const { format, kind, key } = local
  if (kind !== remote.kind || key !== remote.key) return fail('record-identity-mismatch')
  const fields: Record<string, FieldEntry> = {}
  for (const name of new Set([...Object.keys(local.fields), ...Object.keys(remote.fields)])) {
    const [mine, theirs] = [entryOf(local.fields, name), entryOf(remote.fields, name)]
    fields[name] =
      mine && theirs ? mergeEntries(mine, theirs, fieldSchema(kind, name)?.merge === 'min') : { ...(mine ?? theirs)! }
  }
  return { format, kind, key, fields }
}

/** The record after its row has changed; without a row, it was deleted. */
export function nextRecord(
  kind: RecordKind,
  key: string,
  previous: RecordDocument | null,
  row: RowValues | null,
  now: number,
): RecordDocument | null {
  const fields = { ...previous?.fields }
  const wasDeleted = entryOf(fields, 'deleted')
  const t = Object.values(fields).reduce((latest, entry) => Math.max(latest, entry.t + 1), now)
  if (!row) {
    if (!previous || wasDeleted?.v === true) return previous
    return validateRecord({ ...previous, fields: { ...fields, deleted: { v: true, t } } })
  }
  for (const [name, v] of Object.entries(row)) {
    const schema = fieldSchema(kind, name)
    if (name === 'deleted' || !schema) return fail('unknown-record-field')
    const entry = entryOf(fields, name)
    // A window that saves one setting stores the defaults of all others. They must not win over another device's choice.
    const meaning = (value: RecordValue) => value ?? schema.fallback ?? null
    if (!entry || meaning(entry.v) !== meaning(v)) fields[name] = { v, t }
  }
  if (wasDeleted?.v === true) fields.deleted = { v: false, t }
  else fields.deleted ??= { v: false, t: 0 }
  return validateRecord({ format: RECORD_FORMAT, kind, key, fields })
}

export function recordsEqual(a: RecordDocument | null, b: RecordDocument | null): boolean {
  return a === b || (a !== null && b !== null && canonicalRecordJson(a) === canonicalRecordJson(b))
}

/** The row that the record stands for, as far as this version knows it, or null when it was deleted. */
export function recordRowValues({ kind, fields }: RecordDocument): RowValues | null {
  const { deleted, ...rest } = fields
  if (deleted?.v === true) return null
  const known = Object.entries(rest).filter(([name]) => fieldSchema(kind, name))
  return Object.fromEntries(known.map(([name, { v }]) => [name, v]))
}
