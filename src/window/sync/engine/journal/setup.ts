import type { Scope } from '#shared/database/index.ts'
import { JOURNAL_TABLES } from '#shared/sync/journal-schema.ts'
import { parseVaultCreation, type VaultCreation } from '../protocol/index.ts'
import { assertPlanBinding, parseSetupPlanText, revalidateSetupPlan, type SetupPlan } from '../setup/index.ts'
import type { StageHandle } from './capture-staging.ts'
import { captureIn, captureStagedIn } from './captures.ts'
import { control, nextRunGeneration } from './control.ts'
import type { JournalContext } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import type { ControlRow } from './rows.ts'

export interface StoredSetup {
  /** The approval in force. */
  plan: SetupPlan
  state: NonNullable<ControlRow['setup_state']>
  /** The receipt of the cloud vault that was created for the binding. */
  remote: VaultCreation | null
}

interface SetupRow {
  plan_json: string
  remote_receipt_json: string | null
}

export async function setupRow(tx: Scope): Promise<SetupRow | null> {
  const [row] = await tx.query<SetupRow>('SELECT plan_json, remote_receipt_json FROM sf_setup')
  return row ?? null
}

/** Takes its time with a plan of many files, so it should not be done twice. */
export function parsePlan({ binding }: JournalContext, text: string): SetupPlan {
  const plan = parseSetupPlanText(text)
  assertPlanBinding(plan, binding)
  return plan
}

/** The approval with the digest: the first one, or one of its revisions. */
export async function currentSetupPlan(
  journal: JournalContext,
  tx: Scope,
  first: SetupPlan,
  digest: string | null,
): Promise<SetupPlan> {
  if (first.digest === digest) return first
  const [row] = await tx.query<{ plan_json: string }>('SELECT plan_json FROM sf_setup_approvals WHERE digest=?', [
    digest,
  ])
  assertJournal(row, 'damaged-setup')
  const plan = parsePlan(journal, row.plan_json)
  assertJournal(plan.digest === digest, 'damaged-setup')
  return plan
}

/** The stored receipt, which the first approval asked for. */
function receiptOf({ binding }: JournalContext, row: SetupRow, first: SetupPlan): VaultCreation | null {
  if (row.remote_receipt_json === null) return null
  const { target } = first.preview
  assertJournal(target.kind === 'new', 'damaged-setup')
  return parseVaultCreation(JSON.parse(row.remote_receipt_json), binding.accountId, target.request)
}

const NOT_EMPTY = JOURNAL_TABLES.filter(
  (table) => !['sf_control', 'sf_setup', 'sf_capture_stages', 'sf_staged_captures'].includes(table),
)
  .map((table) => `EXISTS(SELECT 1 FROM ${table})`)
  .join(' OR ')

async function assertEmptySetup(tx: Scope): Promise<void> {
  const { mode, setup_state, received_cursor, observed_head, has_checked } = await control(tx)
  const isNew = setup_state === null && received_cursor === 0 && observed_head === 0 && has_checked === 0
  const used = await tx.query(`SELECT 1 WHERE ${NOT_EMPTY}`)
  assertJournal(mode === 'paused' && isNew && used.length === 0, 'setup-requires-empty-paused-journal')
}

/** Fails unless the plan may replace the approval with the digest, which it returns. */
async function assertSetupRevision(
  journal: JournalContext,
  tx: Scope,
  plan: SetupPlan,
  priorDigest: string,
): Promise<SetupPlan> {
  const row = await setupRow(tx)
  const { mode, setup_state, setup_digest, received_cursor, observed_head } = await control(tx)
  const isPrepared = mode === 'paused' && setup_state === 'prepared' && received_cursor === 0 && observed_head === 0
  assertJournal(row && isPrepared && setup_digest === priorDigest, 'setup-approval-changed')
  const first = parsePlan(journal, row.plan_json)
  const prior = await currentSetupPlan(journal, tx, first, priorDigest)
  revalidateSetupPlan(prior, plan)
  if (prior.preview.target.kind === 'new' && plan.preview.target.kind === 'existing') {
    assertJournal(receiptOf(journal, row, first), 'setup-remote-not-created')
  }
  return prior
}

/** Fails unless the plan may be approved now. Returns the approval that it replaces. */
async function assertApprovable(journal: JournalContext, tx: Scope, plan: SetupPlan, priorDigest?: string) {
  if (priorDigest !== undefined) return assertSetupRevision(journal, tx, plan, priorDigest)
  assertJournal(plan.previousApprovalDigest === undefined, 'setup-approval-changed')
  await assertEmptySetup(tx)
  return null
}

/** The plan that is being prepared. */
export async function stagedSetupPlan(journal: JournalContext): Promise<SetupPlan | null> {
  const manifest = await journal.staging.manifest('setup-local')
  return manifest === null ? null : parsePlan(journal, manifest)
}

/** Opens the stage for the local files of the plan. One that was interrupted goes on with what it holds. */
export async function beginSetupPreparation(
  journal: JournalContext,
  plan: SetupPlan,
  priorDigest?: string,
): Promise<StageHandle> {
  const text = JSON.stringify(plan)
  const parsed = parsePlan(journal, text)
  return journal.db.transaction(async (tx) => {
    await assertApprovable(journal, tx, parsed, priorDigest)
    return journal.staging.begin('setup-local', text, tx)
  })
}

/** Stores the approval together with the local files that were staged for it. */
export async function prepareSetup(
  journal: JournalContext,
  approved: SetupPlan,
  stage: StageHandle,
  priorDigest?: string,
): Promise<SetupPlan> {
  const text = JSON.stringify(approved)
  const plan = parsePlan(journal, text)
  assertJournal(stage.slot === 'setup-local', 'setup-capture-mismatch')
  return journal.db.transaction(async (tx) => {
    const stored = await setupRow(tx)
    const row = await control(tx)
    if (stored && priorDigest === undefined) {
      const current = await currentSetupPlan(journal, tx, parsePlan(journal, stored.plan_json), row.setup_digest)
      assertJournal(current.digest === plan.digest, 'setup-already-approved')
      return current
    }
    const prior = await assertApprovable(journal, tx, plan, priorDigest)
    await journal.staging.assert(stage, tx)
    const staged = await tx.query('SELECT 1 FROM sf_capture_stages WHERE id=? AND manifest_json=?', [stage.id, text])
    assertJournal(staged.length === 1, 'setup-capture-mismatch')

    if (prior) await tx.run('INSERT INTO sf_setup_approvals (digest, plan_json) VALUES (?,?)', [plan.digest, text])
    else await tx.run('INSERT INTO sf_setup (singleton, plan_json) VALUES (1,?)', [text])

    const sources = new Map(plan.preview.entries.map(({ path, local }) => [path, local?.sha256]))
    const files = plan.files.map(({ path, itemId }) => ({ key: path, source: sources.get(path)!, itemId }))
    await captureStagedIn(tx, stage, files, 'put')
    const kept = new Set(plan.files.map(({ itemId }) => itemId))
    for (const { itemId } of prior?.files ?? []) {
      if (!kept.has(itemId)) await captureIn(journal, tx, itemId, 'file', { kind: 'delete' })
    }
    await journal.staging.finish(stage, tx)
    await tx.run("UPDATE sf_control SET setup_state='prepared', setup_digest=?, run_generation=?", [
      plan.digest,
      nextRunGeneration(row),
    ])
    return plan
  })
}

export const setup = (journal: JournalContext): Promise<StoredSetup | null> =>
  journal.db.transaction(async (tx) => {
    const row = await setupRow(tx)
    const { setup_state: state, setup_digest } = await control(tx)
    if (!row) {
      assertJournal(state === null, 'damaged-setup')
      return null
    }
    assertJournal(state !== null, 'damaged-setup')
    const first = parsePlan(journal, row.plan_json)
    const plan = await currentSetupPlan(journal, tx, first, setup_digest)
    const remote = receiptOf(journal, row, first)
    const needsReceipt = first.preview.target.kind === 'new' && plan.preview.target.kind === 'existing'
    assertJournal(remote || !needsReceipt, 'damaged-setup')
    return { plan, state, remote }
  })

/** Keeps the receipt of the cloud vault that was created for the binding. There is only ever one. */
export const rememberSetupRemote = (journal: JournalContext, answer: unknown): Promise<VaultCreation> =>
  journal.db.transaction(async (tx) => {
    const row = await setupRow(tx)
    assertJournal(row, 'setup-not-approved')
    const { target } = parsePlan(journal, row.plan_json).preview
    assertJournal(target.kind === 'new', 'setup-existing-remote')
    const receipt = parseVaultCreation(answer, journal.binding.accountId, target.request)
    const text = JSON.stringify(receipt)
    if (row.remote_receipt_json === null) await tx.run('UPDATE sf_setup SET remote_receipt_json=?', [text])
    else assertJournal(row.remote_receipt_json === text, 'setup-remote-changed')
    return receipt
  })
