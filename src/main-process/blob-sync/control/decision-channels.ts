import { errorText } from '#shared/result.ts'
import type { BindingEndpoint, SyncBindingRef } from '#shared/sync/service/index.ts'
import { handleChecked } from '../../channels/index.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import type { RecoveryGate } from '../changes/index.ts'
import { conflictStore } from '../conflicts/index.ts'
import type { Context } from '../context.ts'
import {
  conflictBindingSchema,
  conflictIdSchema,
  deletionDecisionBindingSchema,
  resolveConflictSchema,
  resolveDeletionDecisionSchema,
} from '../input-schemas.ts'
import { deletionDecisionStore } from '../run/index.ts'
import type { SyncBindings } from './sync-bindings.ts'

interface Given extends Pick<Context, 'channels' | 'getDb'> {
  bindings: SyncBindings
  gate: Pick<RecoveryGate, 'verifyRecoveryEvidence'>
}

const refuse = (error: string) => ({ ok: false, error }) as const

const toRef = ({ localPath, remoteVaultId }: BindingEndpoint): SyncBindingRef => ({
  localVaultPath: localPath,
  remoteVaultId,
})

/** Serves what the user has to decide: deletions that a run held back, and conflicts. */
export function registerDecisionChannels({ channels, getDb, bindings, gate }: Given): void {
  const { verifyRecoveryEvidence } = gate
  const connected = ({ localVaultPath, remoteVaultId }: SyncBindingRef) =>
    bindings.connectedBinding(localVaultPath, remoteVaultId)

  async function decide<Result>(
    given: SyncBindingRef,
    failed: string,
    work: (binding: SyncBindingRef) => Promise<Result>,
  ): Promise<Result | { ok: false; error: string }> {
    if (!(await verifyRecoveryEvidence())) return refuse('recovery_required')
    const binding = await connected(given)
    if (!binding) return refuse('vault_not_connected')
    return work(toRef(binding)).catch(() => refuse(failed))
  }

  handleChecked(
    channels,
    'sync-list-deletion-decisions',
    { schema: deletionDecisionBindingSchema, refusal: refuse('invalid input') },
    (_page, given) =>
      decide(given, 'failed to query sync deletion decisions', async (binding) => {
        const decisions = await deletionDecisionStore.listPending(getDb(), binding)
        const { localVaultPath } = given
        return { ok: true, decisions: decisions.map((group) => ({ ...group, localVaultPath })) }
      }),
  )
  handleChecked(
    channels,
    'sync-resolve-deletion-decision',
    { schema: resolveDeletionDecisionSchema, refusal: refuse('invalid input') },
    (_page, { direction, action, paths, ...given }) =>
      decide(given, 'failed to save deletion choice', async (binding) => ({
        ok: true,
        changed: await deletionDecisionStore.requestResolution(getDb(), binding, direction, action, paths),
      })),
  )

  async function openConflicts<Result>(
    given: SyncBindingRef,
    failed: string,
    work: (...store: Parameters<typeof conflictStore.listReviewable>) => Promise<Result>,
  ): Promise<Result | { ok: false; error: string }> {
    if (!(await verifyRecoveryEvidence())) return refuse('Sync recovery evidence could not be verified.')
    const binding = await connected(given)
    if (!binding) return refuse('That vault is no longer connected.')
    const assertBindingActive = async () => {
      // The connection may have changed while this waited for the folder.
      if ((await connected(given))?.localPath !== binding.localPath)
        throw new Error('That sync connection changed before the conflict operation completed.')
    }
    return work(getDb(), createRootFileAccess(binding.localPath), toRef(binding), { assertBindingActive }).catch(
      (error) => refuse(errorText(error) || failed),
    )
  }

  handleChecked(
    channels,
    'sync-list-conflicts',
    { schema: conflictBindingSchema, refusal: refuse('Invalid Conflict Center request.') },
    (_page, given) =>
      openConflicts(given, 'Conflict Center could not recover its local records.', async (...store) => {
        const conflicts = await conflictStore.listReviewable(...store)
        return { ok: true, conflicts: conflicts.map((record) => ({ ...record, localVaultPath: given.localVaultPath })) }
      }),
  )
  handleChecked(
    channels,
    'sync-get-conflict-detail',
    { schema: conflictIdSchema, refusal: refuse('Invalid Conflict Center request.') },
    (_page, { id, ...given }) =>
      openConflicts(given, 'That conflict could not be opened.', async (db, files, binding, options) => {
        const detail = await conflictStore.detail(db, files, binding, id, options)
        const record = { ...detail.record, localVaultPath: given.localVaultPath }
        return { ok: true, detail: { ...detail, record } }
      }),
  )
  handleChecked(
    channels,
    'sync-resolve-conflict',
    { schema: resolveConflictSchema, refusal: refuse('Invalid Conflict Center request.') },
    (_page, { id, choice, versions, ...given }) =>
      openConflicts(given, 'That conflict could not be resolved safely.', async (db, files, binding, options) => {
        const record = await conflictStore.resolve(db, files, binding, id, choice, versions, options)
        return { ok: true, record: { ...record, localVaultPath: given.localVaultPath } }
      }),
  )
}
