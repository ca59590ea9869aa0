import type { SqlValue } from '#shared/channels/index.ts'
import type { Scope, Transaction } from '#shared/database/index.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import type { ControlRow } from './rows.ts'

export async function control(tx: Scope): Promise<ControlRow> {
  const [row] = await tx.query<ControlRow>('SELECT * FROM sf_control')
  assertJournal(row, 'missing-control')
  return row
}

/** Whether no setup is under way. */
export const isSetUp = ({ setup_state }: ControlRow) => setup_state === null || setup_state === 'active'

/** Begins everything that a run does in the journal: only the newest run may go on. */
export async function fence({ binding }: JournalContext, tx: Scope, token: RunToken): Promise<void> {
  const row = await control(tx)
  const isCurrent = token.bindingId === binding.bindingId && token.generation === row.run_generation
  assertJournal(isCurrent && row.mode === 'active' && isSetUp(row), 'stale-run')
}

export async function assertRun(journal: JournalContext, token: RunToken): Promise<void> {
  await fence(journal, journal.db, token)
}

/** The generation that makes all run tokens stale once it is stored. */
export function nextRunGeneration({ run_generation }: ControlRow): number {
  assertJournal(Number.isSafeInteger(run_generation + 1), 'generation-exhausted')
  return run_generation + 1
}

export function beginRun(journal: JournalContext): Promise<RunToken> {
  return journal.db.transaction(async (tx) => {
    const row = await control(tx)
    assertJournal(row.mode === 'active', 'binding-not-active')
    assertJournal(isSetUp(row), 'setup-not-active')
    const generation = nextRunGeneration(row)
    await tx.run('UPDATE sf_control SET run_generation=?', [generation])
    return { bindingId: journal.binding.bindingId, generation }
  })
}

export function setPaused(journal: JournalContext, paused: boolean): Promise<void> {
  return journal.db.transaction(async (tx) => {
    const row = await control(tx)
    assertJournal(row.mode !== 'rejoin', 'rejoin-required')
    if (!paused) {
      const stages = await tx.query("SELECT 1 FROM sf_capture_stages WHERE slot='setup-local'")
      assertJournal(isSetUp(row) && stages.length === 0, 'setup-not-active')
    }
    await tx.run('UPDATE sf_control SET mode=?, run_generation=?', [
      paused ? 'paused' : 'active',
      nextRunGeneration(row),
    ])
  })
}

/** Recomputes up to where everything is applied. Follows each change of what the inbox holds or has applied. */
export const ADVANCE_APPLIED = `UPDATE sf_control SET applied_cursor=
  coalesce((SELECT min(revision)-1 FROM sf_inbox WHERE applied=0), received_cursor)`

export const advanceApplied = (tx: Scope) => tx.run(ADVANCE_APPLIED)

/** A transaction of a run. Nothing is written when the run is no longer the newest, or when `work` throws. */
export function inRun<Result>(
  journal: JournalContext,
  token: RunToken,
  work: (tx: Transaction) => Promise<Result>,
): Promise<Result> {
  return journal.db.transaction(async (tx) => {
    await fence(journal, tx, token)
    return work(tx)
  })
}

/** Runs a statement that only reads, and therefore needs no transaction. */
export async function queryInRun<Row>(
  journal: JournalContext,
  token: RunToken,
  sql: string,
  params: SqlValue[] = [],
): Promise<Row[]> {
  await assertRun(journal, token)
  return journal.db.query<Row>(sql, params)
}
