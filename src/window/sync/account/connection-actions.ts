import { trackEvent } from '#core/telemetry/index.ts'
import { freeName } from '#shared/paths/index.ts'
import {
  syncErrorText,
  type ConnectionCompletion,
  type ConnectionReview,
  type ConnectionSetup,
  type PreviewConnectionRequest,
  type SyncCredentials,
} from '#shared/sync/service/index.ts'
import { describeConnectionInspectionError } from '../blob/status/sync-status.ts'
import { isSameBinding, openBinding } from './open-vault.ts'
import type { ConnectionActions, LifecycleActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'

type Actions = ConnectionActions & Pick<LifecycleActions, 'refreshPendingConnection'>

const LOCKED = 'Unlock your vault before connecting sync.'
const NOTHING_OPEN = { pendingConnectionReview: null, connectionSetupStatus: null, connectionSetupError: null }

/** A cloud vault for this folder, with a name that no other has. */
function newVaultName(localPath: string, taken: readonly { name: string }[]): string {
  const base =
    localPath
      .split(/[/\\]/)
      .findLast((part) => part !== '')
      ?.trim() || 'My notes'
  const names = new Set(taken.map(({ name }) => name.toLocaleLowerCase()))
  return freeName(
    base,
    (count) => `${base} ${count + 1}`,
    (name) => names.has(name.toLocaleLowerCase()),
  )
}

/** The first sync of a folder: inspected, reviewed by the user, carried out by the main process. */
export function connectionActions({ get, set, port }: SessionContext): Actions {
  function credentials(locked = LOCKED): SyncCredentials {
    const { session, workerUrl } = get()
    if (!session?.vaultKey) throw new Error(locked)
    return { vaultKey: session.vaultKey, sessionToken: session.sessionToken, workerUrl }
  }
  function openReview(): ConnectionReview {
    const review = get().pendingConnectionReview
    if (!review) throw new Error('No connection review is open.')
    return review
  }

  async function busy<Result>(
    work: () => Promise<Result>,
    describe: (error: unknown) => string | null,
  ): Promise<Result> {
    set({ connectionSetupBusy: true, connectionSetupError: null })
    try {
      return await work()
    } catch (error) {
      const connectionSetupError = describe(error)
      set({ connectionSetupError })
      throw error
    } finally {
      set({ connectionSetupBusy: false })
    }
  }
  const or = (fallback: string) => (error: unknown) =>
    describeConnectionInspectionError(syncErrorText(error) || fallback)

  async function preview(request: PreviewConnectionRequest): Promise<ConnectionReview> {
    const answer = await port().previewConnection(request)
    if (!answer.ok) throw new Error(answer.error)
    return answer.review
  }

  /** The open review ends, and another one takes its place. */
  async function replaceReview({ setup }: ConnectionReview, change: Partial<ConnectionSetup>) {
    const answer = await port().cancelConnection(setup.id)
    if (!answer.ok) throw new Error(answer.error)
    const { mode, localPath, remoteVaultId, remoteVaultName } = { ...setup, ...change }
    const review = await preview({ mode, localPath, remoteVaultId, remoteVaultName, ...credentials() })
    set({ pendingConnectionReview: review, connectionSetupStatus: null })
    return review
  }

  async function complete(connectionCompletion: ConnectionCompletion) {
    const vaultConnections = await port().getVaultConnections()
    set({ ...NOTHING_OPEN, vaultConnections, connectionCompletion })
    get().connectWs()
    // The first sync has filled the cloud vault.
    void get().fetchAccount()
    void get().fetchVaults()
    await get().refreshBindingControls()
  }

  return {
    async connectToVault(remoteVaultId, localPath, mode = 'current_folder') {
      const { remoteVaults, vaultConnections } = get()
      if (!get().canChangeSyncEndpoint()) throw new Error('Wait for the active sync to stop before changing vaults.')
      if (vaultConnections[localPath])
        throw new Error('Disconnect this folder before connecting it to a different cloud vault.')
      const keys = credentials()
      const vault = remoteVaults.find(({ id }) => id === remoteVaultId)
      if (!vault) throw new Error('The selected cloud vault is no longer available.')
      if (!port().canStageFirstConnect()) throw new Error('Safe connection preview is unavailable.')
      return busy(async () => {
        const review = await preview({ mode, localPath, remoteVaultId, remoteVaultName: vault.name, ...keys })
        set({ pendingConnectionReview: review, connectionSetupStatus: null, connectionCompletion: null })
        return review
      }, describeConnectionInspectionError)
    },

    async previewSeparateConnection(localPath) {
      const review = openReview()
      credentials()
      const change = { mode: 'separate_folder', localPath } as const
      return busy(() => replaceReview(review, change), or('Could not prepare a separate sync folder.'))
    },

    async createNewRemoteVaultForPendingConnection() {
      const review = openReview()
      credentials()
      return busy(async () => {
        const { id, name } = await get().createRemoteVault(newVaultName(review.setup.localPath, get().remoteVaults))
        return replaceReview(review, { remoteVaultId: id, remoteVaultName: name })
      }, or('Could not prepare a new cloud vault.'))
    },

    async confirmPendingConnection() {
      const review = openReview()
      const keys = credentials()
      const { id: setupId, mode, localPath, remoteVaultId, remoteVaultName } = review.setup
      await busy(async () => {
        const answer = await port().confirmConnection({ setupId, ...keys })
        if (answer.ok) {
          const { run } = answer
          const setup: ConnectionSetup = { ...review.setup, stage: 'run_started', runId: run.runId }
          const state = run.state === 'cancel_requested' ? run.state : 'running'
          set({ pendingConnectionReview: { ...review, setup }, connectionSetupStatus: { state, setup, run } })
          return
        }
        if (answer.code === 'review_required' && answer.review)
          set({ pendingConnectionReview: answer.review, connectionSetupStatus: null })
        if (answer.code === 'stale_review') {
          const fresh = await preview({ mode, localPath, remoteVaultId, remoteVaultName, ...keys }).catch(() => null)
          if (fresh) {
            set({
              pendingConnectionReview: fresh,
              connectionSetupStatus: null,
              connectionSetupError: 'The previous review expired. Review this refreshed comparison.',
            })
            return
          }
        }
        if (answer.code === 'recovery_required') {
          set({ pendingConnectionReview: null })
          await get().refreshPendingConnection()
        }
        throw new Error(answer.error)
      }, or('Initial sync could not be completed safely.'))
    },

    async cancelPendingConnection() {
      const { pendingConnectionReview: review, connectionSetupStatus: known } = get()
      const setup = review?.setup ?? (known && known.state !== 'activated' ? known.setup : null)
      if (!setup) return
      await busy(async () => {
        const answer = await port().cancelConnection(setup.id)
        if (!answer.ok) throw new Error(answer.error)
        // The run is still stopping.
        const isStopping = answer.disposition === 'cancel_requested' && answer.status
        set(isStopping ? { connectionSetupStatus: answer.status } : NOTHING_OPEN)
      }, or('Could not close the connection review safely.'))
    },

    async recoverPendingConnection(action) {
      const known = get().connectionSetupStatus
      if (!known || known.state === 'activated') throw new Error('No connection recovery is open.')
      const setupId = known.setup.id
      await busy(async () => {
        const answer = await port().recoverConnection(
          action === 'resume' || action === 'review'
            ? { setupId, action, ...credentials('Unlock your vault before continuing.') }
            : { setupId, action },
        )
        if (!answer.ok) throw new Error(answer.error)
        const { review, status } = answer
        if (review) set({ ...NOTHING_OPEN, pendingConnectionReview: review })
        else if (status?.state === 'activated') await complete(status)
        else if (status) set({ connectionSetupStatus: status })
        else set(NOTHING_OPEN)
      }, or('Could not recover the first connection.'))
    },

    async refreshPendingConnection() {
      const { connectionSetupStatus: known, pendingConnectionReview: review, connectionCompletion } = get()
      if (!port().canManageSyncRuns()) return true
      const setupId = known?.state === 'activated' ? known.setupId : (known?.setup.id ?? review?.setup.id)
      const answer = await port()
        .getConnectionStatus(setupId)
        .catch(() => ({ ok: false as const, error: 'Could not restore the pending connection state.' }))
      if (!answer.ok) {
        set({ connectionSetupError: answer.error })
        return false
      }
      const { status } = answer
      if (!status) {
        // Whatever ran has left nothing to review.
        if (known) set(NOTHING_OPEN)
        return true
      }
      if (status.state === 'activated') {
        if (connectionCompletion?.setupId === status.setupId) return true
        await complete(status)
        return true
      }
      const isReviewOver = status.state === 'review_required' || status.state === 'recovery_required'
      set({
        pendingConnectionReview: isReviewOver ? null : get().pendingConnectionReview,
        connectionSetupStatus: status,
        connectionSetupError: isReviewOver ? status.message : null,
      })
      return true
    },

    async clearConnectionCompletion() {
      const { connectionCompletion: completion } = get()
      if (!completion) return
      const answer = await port().acknowledgeConnection(completion.setupId)
      if (!answer.ok) return set({ connectionSetupError: answer.error })
      set({ connectionCompletion: null, connectionSetupError: null })
      const became_active = isSameBinding(openBinding(get()), completion)
      trackEvent('sync_vault_connected', { became_active, replaced_existing_connection: false })
    },
  }
}
