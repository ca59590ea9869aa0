import { createHash, randomUUID } from 'node:crypto'
import { pathAfterMove } from '#shared/paths/index.ts'
import { isUuidV4 } from '#shared/sync/binding/index.ts'
import { FoundationRecordError } from '#shared/sync/items/index.ts'
import {
  LEFT_OUT,
  type RecordChange,
  type RecordCommand,
  type RecordKind,
  type RecordRow,
} from '#shared/sync/projections.ts'
import type { CallbackDb, Scope } from '../../database/index.ts'
import { CAPTURE_CONTENT_COLUMNS, CAPTURE_NOTE_COLUMNS } from '../../database/inbox-capture-columns.ts'

export const refuse = (code: string): never => {
  throw new FoundationRecordError(code)
}

const DELETED_RECORD_DIGEST = 'deleted'

/** The fields keep their order, which is part of the digest. */
export const recordRowDigest = (row: RecordRow | null): string =>
  row ? createHash('sha256').update(JSON.stringify(row)).digest('hex') : DELETED_RECORD_DIGEST

const TABLE = `
CREATE TABLE IF NOT EXISTS foundation_record_projection (
  binding_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  natural_key TEXT NOT NULL,
  digest TEXT NOT NULL,
  PRIMARY KEY (binding_id, kind, natural_key)
)`

const DIGEST = `replace(digest, '${LEFT_OUT}', '') AS digest`

/** Remembers each record as sync has last seen it. */
export async function openRecordDigests(db: Scope, bindingId: string) {
  if (!isUuidV4(bindingId)) refuse('invalid-projection-scope')
  await db.execute(TABLE)
  return {
    async read(scope: Scope, kind: RecordKind, key: string): Promise<string | undefined> {
      const [row] = await scope.query<{ digest: string }>(
        `SELECT ${DIGEST} FROM foundation_record_projection WHERE binding_id=? AND kind=? AND natural_key=?`,
        [bindingId, kind, key],
      )
      return row?.digest
    },
    async readAll(kind: RecordKind): Promise<Map<string, string>> {
      const rows = await db.query<{ natural_key: string; digest: string }>(
        `SELECT natural_key, ${DIGEST} FROM foundation_record_projection WHERE binding_id=? AND kind=?`,
        [bindingId, kind],
      )
      return new Map(rows.map(({ natural_key, digest }) => [natural_key, digest]))
    },
    /** Returns the titles of captures that are too long to be sent. */
    async leftOut(): Promise<string[]> {
      const rows = await db.query<{ title: string }>(
        `SELECT title FROM foundation_record_projection JOIN inbox_captures ON canonical_id = natural_key
         WHERE binding_id=? AND foundation_record_projection.kind='inbox_capture' AND digest LIKE '${LEFT_OUT}%'`,
        [bindingId],
      )
      return rows.map(({ title }) => title)
    },
    async write(scope: Scope, kind: RecordKind, key: string, digest: string): Promise<void> {
      await scope.run('INSERT OR REPLACE INTO foundation_record_projection VALUES (?,?,?,?)', [
        bindingId,
        kind,
        key,
        digest,
      ])
    },
  }
}

export type RecordDigests = Awaited<ReturnType<typeof openRecordDigests>>

export interface RecordProjection {
  changes(limit: number): Promise<RecordChange[]>
  observed(key: string, digest: string): Promise<void>
  apply(key: string, row: RecordRow | null): Promise<'applied' | 'local_changed'>
}

/** An inbox may have any number of captures, and hold long texts. */
const READ_AT_ONCE = 100

const FIELD_LIST = CAPTURE_CONTENT_COLUMNS.join(', ')

/** Index and devices know the vault by different paths. */
function moveBelow(path: RecordRow[string] | undefined, from: string, to: string) {
  return typeof path === 'string' ? pathAfterMove(path, from, to) : path
}

const withNotePaths = (row: RecordRow, from: string, to: string): RecordRow => ({
  ...row,
  ...Object.fromEntries(CAPTURE_NOTE_COLUMNS.map((column) => [column, moveBelow(row[column], from, to)!])),
})

/** No device takes a longer text of an object or a preview. */
const LONGEST_JSON = 16_384

/** Both repeat the capture's text. If it is too long to be sent three times over, others take it from `raw_input`. */
function withTextOnce(row: RecordRow): RecordRow {
  const sent = { ...row }
  for (const column of ['preview_json', 'object_json']) {
    const json = row[column]
    if (typeof json !== 'string' || Buffer.byteLength(json) <= LONGEST_JSON) continue
    try {
      const { rawInput: _input, text: _text, snippet, ...rest } = JSON.parse(json) as Record<string, unknown>
      sent[column] = JSON.stringify({
        ...rest,
        ...(typeof snippet === 'string' && { snippet: snippet.slice(0, 1000) }),
      })
    } catch {
      // It is damaged, and stays here.
    }
  }
  return sent
}

/** Earlier versions knew no `note_path`: without one, the digest is still the same. */
const captureDigest = ({ note_path: path, ...row }: RecordRow) =>
  recordRowDigest(path ? { ...row, note_path: path } : row)

/** Names the state of each capture that sync has seen. To hash a long inbox takes a good part of a second. */
export type CaptureMemory = Map<string, string>

interface CaptureStamp {
  canonical_id: string
  updated_at: number
  promoted_note_path: string | null
  note_path: string | null
}

/** A capture may be written twice within one tick of the clock. */
const SETTLED_MS = 2000

/** Renaming its note is the one change of a capture that leaves the time as it was. */
const stateOf = ({ updated_at, promoted_note_path, note_path }: CaptureStamp, digest: string | undefined) =>
  JSON.stringify([updated_at, promoted_note_path, note_path, digest])

/** Inbox captures: each device's rows of one table. */
export function createCaptureProjection(
  db: Pick<CallbackDb, 'query' | 'transaction' | 'withReceiveFlag'>,
  digests: RecordDigests,
  { canonicalRoot, appRoot }: { canonicalRoot: string; appRoot: string },
  memory: CaptureMemory,
): RecordProjection {
  const outgoing = (row: RecordRow) => withTextOnce(withNotePaths(row, appRoot, canonicalRoot))

  return {
    async changes(limit) {
      if (!Number.isSafeInteger(limit) || limit < 1) refuse('invalid-projection-limit')
      const stamps = await db.query<CaptureStamp>(
        `SELECT canonical_id, updated_at, ${CAPTURE_NOTE_COLUMNS.join(', ')} FROM inbox_captures
         ORDER BY last_seen_at DESC`,
      )
      const known = await digests.readAll('inbox_capture')
      const unseen = new Map<string, CaptureStamp>()
      for (const stamp of stamps) {
        const { canonical_id: key } = stamp
        if (memory.get(key) !== stateOf(stamp, known.get(key))) unseen.set(key, stamp)
      }
      const changes: RecordChange[] = []
      const keys = [...unseen.keys()]
      for (let start = 0; start < keys.length && changes.length < limit; start += READ_AT_ONCE) {
        const rows = await db.query<RecordRow & { canonical_id: string }>(
          `SELECT canonical_id, ${FIELD_LIST} FROM inbox_captures
           WHERE canonical_id IN (SELECT value FROM json_each(?)) ORDER BY last_seen_at DESC`,
          [JSON.stringify(keys.slice(start, start + READ_AT_ONCE))],
        )
        for (const { canonical_id: key, ...fields } of rows) {
          const row = outgoing(fields)
          const digest = captureDigest(row)
          const stamp = unseen.get(key)!
          if (known.get(key) !== digest) changes.push({ kind: 'inbox_capture', key, row, digest })
          else if (Date.now() - stamp.updated_at > SETTLED_MS) memory.set(key, stateOf(stamp, digest))
        }
      }
      for (const { canonical_id } of stamps) known.delete(canonical_id)
      for (const [key, digest] of known) {
        if (digest !== DELETED_RECORD_DIGEST)
          changes.push({ kind: 'inbox_capture', key, row: null, digest: DELETED_RECORD_DIGEST })
        memory.delete(key)
      }
      return changes.slice(0, limit)
    },

    observed: (key, digest) => db.transaction((tx) => digests.write(tx, 'inbox_capture', key, digest)),

    apply(key, given) {
      const isComplete =
        given === null ||
        (Object.keys(given).length === CAPTURE_CONTENT_COLUMNS.length &&
          CAPTURE_CONTENT_COLUMNS.every((name) => Object.hasOwn(given, name)))
      if (!isComplete) refuse('invalid-projection-row')
      const received = given && Object.fromEntries(CAPTURE_CONTENT_COLUMNS.map((name) => [name, given[name]!]))
      // Received, so it must not be queued to be sent.
      return db.withReceiveFlag(() =>
        db.transaction(async (tx) => {
          const [local] = await tx.query<RecordRow>(`SELECT ${FIELD_LIST} FROM inbox_captures WHERE canonical_id=?`, [
            key,
          ])
          const known = await digests.read(tx, 'inbox_capture', key)
          const expected = local ? captureDigest(outgoing(local)) : DELETED_RECORD_DIGEST
          if (local ? known !== expected : known !== undefined && known !== expected) return 'local_changed'
          const now = Date.now()
          const row = received && withNotePaths(received, canonicalRoot, appRoot)
          // Others may not have the note, but this device still knows it.
          for (const column of CAPTURE_NOTE_COLUMNS) if (row && local) row[column] ??= local[column]!
          const values = row ? Object.values(row) : []
          if (!row) {
            const ids = 'SELECT id FROM inbox_captures WHERE canonical_id=?'
            await tx.run(`DELETE FROM inbox_capture_blobs WHERE capture_id IN (${ids})`, [key])
            await tx.run('DELETE FROM inbox_captures WHERE canonical_id=?', [key])
          } else if (local) {
            const assignments = CAPTURE_CONTENT_COLUMNS.map((name) => `${name}=?`).join(', ')
            await tx.run(`UPDATE inbox_captures SET ${assignments}, updated_at=? WHERE canonical_id=?`, [
              ...values,
              now,
              key,
            ])
          } else {
            await tx.run(
              `INSERT INTO inbox_captures
                 (${FIELD_LIST}, id, canonical_id, last_seen_at, capture_count, created_at, updated_at)
               VALUES (${CAPTURE_CONTENT_COLUMNS.map(() => '?').join(', ')}, ?, ?, ?, 1, ?, ?)`,
              [...values, `capture_${randomUUID()}`, key, row.captured_at!, now, now],
            )
          }
          await digests.write(tx, 'inbox_capture', key, row ? captureDigest(outgoing(row)) : DELETED_RECORD_DIGEST)
          return 'applied'
        }),
      )
    },
  }
}

/** Settings come first, since a long inbox may fill the answer. */
export async function dispatchRecordCommand(
  projections: Record<RecordKind, RecordProjection>,
  digests: RecordDigests,
  command: RecordCommand,
): Promise<unknown> {
  const projection = () =>
    Object.hasOwn(projections, (command as { recordKind: RecordKind }).recordKind)
      ? projections[(command as { recordKind: RecordKind }).recordKind]
      : refuse('invalid-projection-command')
  switch (command?.kind) {
    case 'changes': {
      const { limit } = command
      const settings = await projections.settings.changes(limit)
      if (settings.length >= limit) return settings
      return [...settings, ...(await projections.inbox_capture.changes(limit - settings.length))]
    }
    case 'left-out':
      return digests.leftOut()
    case 'observed': {
      const { key, digest } = command
      if (!key || typeof key !== 'string' || typeof digest !== 'string') return refuse('invalid-projection-command')
      return projection().observed(key, digest)
    }
    case 'apply': {
      const { key, row } = command
      if (!key || typeof key !== 'string' || typeof row !== 'object') return refuse('invalid-projection-command')
      return projection().apply(key, row)
    }
    default:
      return refuse('invalid-projection-command')
  }
}
