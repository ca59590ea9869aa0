import { checkBindingPathConflict } from '#shared/paths/index.ts'
import type { ConnectionMode, ConnectionReview, SyncCredentials } from '#shared/sync/service/index.ts'
import type { InitialSyncExecutor } from './initial-sync-executor.ts'
import { inspectConnectionWithRetry } from './inspect-connection.ts'
import { summarizePreflightPlan } from './preflight-summary.ts'
import { withoutSetupSecrets } from './setup-record.ts'
import { ConnectionSetupReviewRequiredError, diffSetupReview, withBlockedPlan } from './setup-review.ts'
import type { ConnectionSetupStore } from './setup-store.ts'
import type { ConnectionSetupRecord, PreflightInput, PreflightPlan } from './types.ts'

export interface ConnectionInput extends PreflightInput {
  remoteVaultId: string
  remoteVaultName: string
  mode: ConnectionMode
  createdDestination?: boolean
  /** Folder to cloud vault. */
  connections: ReadonlyMap<string, string>
}

interface Preview {
  setup: ConnectionSetupRecord
  plan: PreflightPlan
}

const toReview = ({ setup, plan }: Preview): ConnectionReview => ({
  setup: withoutSetupSecrets(setup),
  plan: summarizePreflightPlan(plan),
})

const IDENTITY = ['localPath', 'remoteVaultId', 'remoteVaultName', 'mode'] as const

const isSameConnection = (setup: ConnectionSetupRecord, input: ConnectionInput) =>
  IDENTITY.every((field) => setup[field] === input[field])

/** Takes a first connection from its preview to the start of its first run. */
export function createConnectionSetupCoordinator(setups: ConnectionSetupStore, activation: InitialSyncExecutor) {
  /** The preview that awaits its confirmation. A restart forgets it. */
  let held: Preview | null = null
  const heldAs = (id: string) => (held?.setup.id === id ? held : null)

  async function preview(input: ConnectionInput): Promise<ConnectionReview> {
    const endpoint = checkBindingPathConflict(input.localPath, input.remoteVaultId, input.connections)
    if (!endpoint.ok) throw new Error(`${endpoint.code}: ${endpoint.conflictingPath}`)
    const plan = await inspectConnectionWithRetry(input)
    held = { setup: setups.draft({ ...input, preflight: plan }), plan }
    return toReview(held)
  }

  async function revalidateAndConfirm(id: string, input: ConnectionInput): Promise<ConnectionSetupRecord> {
    const preview = heldAs(id)
    if (!preview) throw new Error('connection setup is not awaiting confirmation')
    const { setup } = preview
    const { localPath, remoteVaultId } = setup
    const plan = await inspectConnectionWithRetry({ ...input, localPath })
    const reasons = diffSetupReview(setup, plan)
    if (!isSameConnection(setup, input)) reasons.push('endpoint_identity')
    if (!checkBindingPathConflict(localPath, remoteVaultId, input.connections).ok) reasons.push('endpoint_binding')
    const found = withBlockedPlan(reasons, plan)
    if (found.length > 0) {
      const refreshed = { setup: setups.draft({ ...setup, preflight: plan }), plan }
      if (held === preview) held = refreshed
      throw new ConnectionSetupReviewRequiredError(found, toReview(refreshed))
    }
    const confirmed = await setups.confirmDraft(setup, plan)
    if (held === preview) held = null
    return confirmed
  }

  return {
    preview,
    heldPreview: (id: string) => heldAs(id)?.setup ?? null,
    cancelPreview(id: string): boolean {
      if (!heldAs(id)) return false
      held = null
      return true
    },

    /** A new preview in place of a stored setup whose endpoints have drifted. The caller clears that one. */
    async refreshPersistedReview(id: string, input: ConnectionInput): Promise<ConnectionReview> {
      const setup = await setups.load()
      if (setup?.id !== id || setup.stage !== 'review_required')
        throw new Error('connection setup is not awaiting a refreshed review')
      if (!isSameConnection(setup, input)) throw new Error('connection setup identity changed before review refresh')
      return preview(input)
    },

    async confirmAndStart(id: string, credentials: SyncCredentials, input: ConnectionInput) {
      await revalidateAndConfirm(id, input)
      return activation.begin(id, credentials)
    },
  }
}
