import { trackEvent } from '#core/telemetry/index.ts'
import { errorText } from '#shared/result.ts'
import type { BindingEndpoint, SyncBindingRef } from '#shared/sync/service/index.ts'
import { isSameBinding, openBinding } from './open-vault.ts'
import type { DecisionActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'

const HOUR_MS = 3_600_000
const NOT_SAVED = 'Failed to save deletion choice.'

const belongsTo = ({ localVaultPath, remoteVaultId }: SyncBindingRef, binding: BindingEndpoint | null) =>
  isSameBinding({ localPath: localVaultPath, remoteVaultId }, binding)

/** The deletions and conflicts that wait for the user. Answers for a vault that is no longer shown are dropped. */
export function decisionActions({ get, set, port }: SessionContext): DecisionActions {
  const isOpen = (binding: BindingEndpoint | null) => isSameBinding(binding, openBinding(get()))
  const isShown = (binding: BindingEndpoint) => isSameBinding(binding, get().conflictCenterBinding)

  function unavailable(reason: string): void {
    console.warn('[sync] the deletions that wait for the user are unknown:', reason)
    set({ pendingDeletionDecisions: [], deletionDecisionsAvailable: false })
  }

  /** Runs one action on a conflict at a time, for the binding to which the conflict belongs. */
  async function onConflict(
    id: string,
    given: BindingEndpoint | undefined,
    { foreign, failure }: { foreign: string; failure: string },
    act: (binding: BindingEndpoint, reference: SyncBindingRef & { id: string }) => Promise<void>,
  ): Promise<void> {
    const entry = get().unresolvedConflicts.find((conflict) => conflict.id === id)
    const binding =
      given ?? (entry ? { localPath: entry.localVaultPath, remoteVaultId: entry.remoteVaultId } : openBinding(get()))
    if (!binding) throw new Error('The active conflict binding is unavailable.')
    if (!entry || !belongsTo(entry, binding)) throw new Error(foreign)
    set({ conflictCenterBinding: binding, conflictCenterBusy: true, conflictCenterError: null })
    const { localVaultPath, remoteVaultId } = entry
    try {
      await act(binding, { localVaultPath, remoteVaultId, id })
    } catch (error) {
      if (isShown(binding)) set({ selectedConflict: null, conflictCenterError: errorText(error) || failure })
      throw error
    } finally {
      if (isShown(binding)) set({ conflictCenterBusy: false })
    }
  }

  return {
    async refreshDeletionDecisions() {
      const binding = openBinding(get())
      if (!binding) return set({ pendingDeletionDecisions: [], deletionDecisionsAvailable: true })
      const answer = await port().listDeletionDecisions(binding.localPath, binding.remoteVaultId)
      if (!isOpen(binding)) return
      if (!answer.ok) return unavailable(answer.error)
      if (!answer.decisions.every((decision) => belongsTo(decision, binding)))
        return unavailable('Deletion decision binding mismatch.')
      set({ pendingDeletionDecisions: answer.decisions, deletionDecisionsAvailable: true })
      void get().refreshSyncHealth()
    },

    async resolveDeletionDecision(decision, action) {
      const { localVaultPath, remoteVaultId, direction, paths, status } = decision
      if (status !== 'pending' || !belongsTo(decision, openBinding(get()))) return
      set({ deletionDecisionResolving: true, errorMessage: null })
      try {
        const request = { localVaultPath, remoteVaultId, direction, action, paths }
        const answer = await port().resolveDeletionDecision(request)
        if (!answer.ok) throw new Error(NOT_SAVED)
        if (!belongsTo(decision, openBinding(get()))) return
        await get().refreshDeletionDecisions()
        await get().runSync()
      } catch (error) {
        set({ errorMessage: errorText(error) || NOT_SAVED })
      } finally {
        set({ deletionDecisionResolving: false })
      }
    },

    async refreshConflicts(given) {
      const binding = given ?? openBinding(get())
      const none = { unresolvedConflicts: [], selectedConflict: null }
      const available = { conflictCenterAvailable: true, conflictCenterError: null }
      if (!binding) return set({ ...none, ...available, conflictCenterBinding: null })
      if (!isShown(binding)) set({ ...none, conflictCenterBinding: binding, conflictCenterBusy: false })
      const isWanted = () => isShown(binding) && (given !== undefined || isOpen(binding))
      try {
        const answer = await port().listConflicts(binding.localPath, binding.remoteVaultId)
        if (!answer.ok) throw new Error(answer.error)
        if (!isWanted()) return
        const { selectedConflict: selected } = get()
        const isListed = answer.conflicts.some(({ id }) => id === selected?.record.id)
        set({
          ...available,
          unresolvedConflicts: answer.conflicts,
          selectedConflict: isListed ? selected : null,
        })
      } catch {
        if (!isShown(binding)) return
        const conflictCenterError = 'Conflict Center could not read its local recovery records.'
        set({ ...none, conflictCenterAvailable: false, conflictCenterError })
      }
    },

    loadConflictDetail: (id, given) =>
      onConflict(
        id,
        given,
        {
          foreign: 'That conflict does not belong to the selected sync connection.',
          failure: 'That conflict could not be opened.',
        },
        async (binding, reference) => {
          const answer = await port().getConflictDetail(reference)
          if (!answer.ok) throw new Error(answer.error)
          if (isShown(binding)) set({ selectedConflict: answer.detail, conflictCenterAvailable: true })
        },
      ),

    resolveConflict: (id, choice, given) =>
      onConflict(
        id,
        given,
        {
          foreign: 'That conflict does not belong to the active sync connection.',
          failure: 'That conflict could not be resolved safely.',
        },
        async (binding, reference) => {
          const shown = get().selectedConflict
          if (shown?.record.id !== id) throw new Error('Review this conflict before you choose.')
          const answer = await port().resolveConflict({ ...reference, choice, versions: shown.versions })
          if (!answer.ok) {
            // The user chooses again from what is there now.
            const now = await port().getConflictDetail(reference)
            if (!now.ok || !isShown(binding)) throw new Error(answer.error)
            const recoveryReason = now.detail.recoveryReason ?? answer.error
            return set({ selectedConflict: { ...now.detail, recoveryReason } })
          }
          const age_hours = Math.max(0, Math.floor((Date.now() - answer.record.createdAt) / HOUR_MS))
          trackEvent('sync_conflict_resolved', { choice, age_hours })
          if (!isShown(binding)) return
          set({ selectedConflict: null })
          await get().refreshConflicts(binding)
          await get().refreshSyncHealth()
          if (choice !== 'both' && isOpen(binding)) get().scheduleAutoSync('push-mutation')
        },
      ),
  }
}
