import type { Scope, TransactionScope } from '#shared/database/index.ts'
import { isServerOrigin, isUuidV4, type SyncBinding, validateSyncScope } from '#shared/sync/binding/index.ts'
import {
  FIRST_JOURNAL_VERSION,
  JOURNAL_MIGRATIONS,
  JOURNAL_SCHEMA,
  JOURNAL_SCHEMA_VERSION,
  JOURNAL_TABLES,
} from '#shared/sync/journal-schema.ts'
import type { ProtocolLimits } from '../protocol/index.ts'
import { requireLimits } from '../protocol/rules.ts'
import { createCaptureStaging } from './capture-staging.ts'
import type { JournalContext } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import type { ControlRow } from './rows.ts'

/** What each migration finds, and the tables that it adds. */
const STEPS: readonly { tables?: number; adds: readonly string[] }[] = [
  { tables: 10, adds: ['sf_local_moves'] },
  { adds: [] },
  { tables: 11, adds: ['sf_checkpoint_heads'] },
  { tables: 12, adds: ['sf_capture_stages', 'sf_staged_captures'] },
  { adds: [] },
  { adds: [] },
  { tables: 14, adds: ['sf_setup_approvals'] },
  { tables: 15, adds: ['sf_retention_marks'] },
]

function checkedBinding({ bindingId, accountId, serverOrigin, rootId, scope }: SyncBinding): SyncBinding {
  assertJournal(isUuidV4(bindingId) && isUuidV4(rootId), 'invalid-binding')
  const isAccount = typeof accountId === 'string' && accountId.length >= 1 && accountId.length <= 256
  assertJournal(isAccount, 'invalid-account')
  assertJournal(isServerOrigin(serverOrigin), 'invalid-origin')
  return { bindingId, accountId, serverOrigin, rootId, scope: Object.freeze(validateSyncScope(scope)) }
}

async function requireDurability(db: Scope): Promise<void> {
  await db.execute('PRAGMA foreign_keys = ON')
  await db.execute('PRAGMA synchronous = FULL')
  const [keys] = await db.query('PRAGMA foreign_keys')
  const [synchronous] = await db.query('PRAGMA synchronous')
  assertJournal(keys?.foreign_keys === 1 && synchronous?.synchronous === 2, 'required-durability-unavailable')
}

async function createOrUpgrade(tx: Scope, bindingText: string): Promise<void> {
  const stored = await tx.query<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type='table' AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'",
  )
  const tables = new Set(stored.map(({ name }) => name))
  const isForeign = [...tables].some((name) => !(JOURNAL_TABLES as readonly string[]).includes(name))
  assertJournal(!isForeign, 'dedicated-connection-required')
  if (tables.size === 0) {
    await tx.execute(JOURNAL_SCHEMA)
    await tx.run('INSERT INTO sf_control (singleton, schema_version, binding_json) VALUES (1,?,?)', [
      JOURNAL_SCHEMA_VERSION,
      bindingText,
    ])
    return
  }

  assertJournal(tables.has('sf_control'), 'incomplete-schema')
  const isAtVersion = async (version: number) => {
    const rows = await tx.query<ControlRow>('SELECT schema_version, binding_json FROM sf_control')
    return rows.length === 1 && rows[0]!.schema_version === version && rows[0]!.binding_json === bindingText
  }
  for (const [index, step] of STEPS.entries()) {
    if (!(await isAtVersion(FIRST_JOURNAL_VERSION + index))) continue
    const isComplete = step.tables === undefined || tables.size === step.tables
    assertJournal(isComplete && !step.adds.some((table) => tables.has(table)), 'incomplete-schema')
    await tx.execute(JOURNAL_MIGRATIONS[index]!)
    for (const table of step.adds) tables.add(table)
  }
  assertJournal(tables.size === JOURNAL_TABLES.length, 'incomplete-schema')
  assertJournal(await isAtVersion(JOURNAL_SCHEMA_VERSION), 'binding-mismatch')
}

/** Creates or upgrades the journal in the database, and proves that it belongs to the binding. */
export async function openJournal(
  db: TransactionScope,
  binding: SyncBinding,
  limits: ProtocolLimits,
): Promise<JournalContext> {
  const checked = Object.freeze(checkedBinding(binding))
  requireLimits(limits)
  await requireDurability(db)
  await db.transaction((tx) => createOrUpgrade(tx, JSON.stringify(checked)))
  return {
    db,
    binding: checked,
    limits: Object.freeze({ ...limits }),
    staging: createCaptureStaging(db),
    postponed: [],
  }
}
