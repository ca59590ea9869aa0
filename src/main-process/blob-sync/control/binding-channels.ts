import { isAbsolute } from 'node:path'
import type { BindingEndpoint, BindingRefusal } from '#shared/sync/service/index.ts'
import { handleChecked } from '../../channels/index.ts'
import { isValidBindingEndpoint } from '../binding-identity.ts'
import type { RecoveryGate } from '../changes/index.ts'
import type { Context } from '../context.ts'
import {
  bindingEndpointSchema,
  bindingPausedSchema,
  quotaNoticeAckSchema,
  quotaSnapshotSchema,
} from '../input-schemas.ts'
import type { SyncRunCoordinator } from '../run-coordinator.ts'
import type { SyncActivityHistory } from './activity-history.ts'
import { bindingControls } from './binding-controls.ts'
import type { SyncHealthEvidence } from './health-evidence.ts'
import type { SyncBindings } from './sync-bindings.ts'

interface Given extends Pick<Context, 'channels' | 'getDb' | 'getVaultPath'> {
  bindings: SyncBindings
  coordinator: SyncRunCoordinator
  gate: Pick<RecoveryGate, 'verifyRecoveryEvidence'>
  health: SyncHealthEvidence
  history: SyncActivityHistory
}

const NOT_FOUND: BindingRefusal = {
  ok: false,
  code: 'binding_not_found',
  message: 'That vault binding no longer exists.',
}
const BINDINGS_KEPT = {
  ok: false,
  error: 'Sync recovery evidence could not be verified. Yorv preserved the existing bindings.',
} as const

const busy = (message: string): BindingRefusal => ({ ok: false, code: 'endpoint_busy', message })

/** Keeps the name and message that the window looks at. */
function failure(name: string, message: string): Error {
  const error = new Error(message)
  error.name = name
  return error
}

/** Serves what windows ask about the bound folders: their connections, pauses, health and history. */
export function registerBindingChannels({
  channels,
  getDb,
  getVaultPath,
  bindings,
  coordinator,
  gate,
  health,
  history,
}: Given): void {
  const { verifyRecoveryEvidence } = gate

  /** The binding of the open vault, if that is the one asked for. */
  async function openBinding({ localPath, remoteVaultId }: BindingEndpoint): Promise<BindingEndpoint | null> {
    if (!isValidBindingEndpoint({ localPath, remoteVaultId }) || !(await verifyRecoveryEvidence())) return null
    const [current, requested] = await Promise.all([
      bindings.currentBinding(),
      bindings.connectedBinding(localPath, remoteVaultId),
    ])
    return current && current.localPath === requested?.localPath ? current : null
  }

  channels.handle('sync-get-binding-controls', bindings.readBindingControls)
  channels.handle('sync-get-health-evidence', async () =>
    health.read(getDb, (await verifyRecoveryEvidence()) ? await bindings.currentBinding() : null),
  )
  handleChecked(
    channels,
    'sync-list-activity-history',
    { schema: bindingEndpointSchema, refusal: { available: true, entries: [], ignoredCorruptEntries: 0 } },
    async (_page, binding) => history.list(await openBinding(binding)),
  )
  handleChecked(
    channels,
    'sync-clear-activity-history',
    { schema: bindingEndpointSchema, refusal: false },
    async (_page, requested) => {
      const binding = await openBinding(requested)
      return binding !== null && history.clear(binding)
    },
  )

  async function withOpenBinding(
    requested: BindingEndpoint,
    failed: string,
    work: (binding: BindingEndpoint) => Promise<boolean>,
  ): Promise<boolean> {
    const binding = await openBinding(requested)
    if (!binding) return false
    return work(binding).catch((error) => {
      console.error(`[sync] failed to persist ${failed}`, error)
      return false
    })
  }
  handleChecked(
    channels,
    'sync-set-quota-snapshot',
    { schema: quotaSnapshotSchema, refusal: false },
    (_page, { quota, ...requested }) =>
      withOpenBinding(requested, 'quota snapshot', (binding) => health.recordQuotaSnapshot(binding, quota)),
  )
  handleChecked(
    channels,
    'sync-acknowledge-quota-notice',
    { schema: quotaNoticeAckSchema, refusal: false },
    (_page, { blockedAt, ...requested }) =>
      withOpenBinding(requested, 'quota notice acknowledgement', (binding) =>
        health.acknowledgeQuotaNotice(binding, blockedAt),
      ),
  )

  handleChecked(
    channels,
    'sync-set-binding-paused',
    { schema: bindingPausedSchema, refusal: NOT_FOUND },
    async (_page, { paused, ...binding }) => {
      if (!(await verifyRecoveryEvidence())) {
        return {
          ok: false,
          code: 'recovery_required',
          message: 'Sync recovery evidence could not be verified. Yorv preserved the binding controls.',
        }
      }
      if (coordinator.exclusiveLeaseStatus())
        return busy('Finish the pending account or cloud-vault deletion before changing sync controls.')
      return isAbsolute(binding.localPath) ? bindings.setPaused(binding, paused) : NOT_FOUND
    },
  )
  handleChecked(
    channels,
    'sync-disconnect-binding',
    { schema: bindingEndpointSchema, refusal: NOT_FOUND },
    async (_page, binding) => {
      if (coordinator.exclusiveLeaseStatus())
        return busy('Finish the pending account or cloud-vault deletion before disconnecting another vault.')
      return isAbsolute(binding.localPath) ? bindings.disconnectBindingSafely(binding) : NOT_FOUND
    },
  )

  channels.handle('sync-bind-vault', async (_page, localPath, remoteVaultId) =>
    (await verifyRecoveryEvidence()) ? bindings.bindVaultSafely(String(localPath), remoteVaultId) : BINDINGS_KEPT,
  )
  channels.handle('sync-unbind-vault', async (_page, localPath) => {
    if (!(await verifyRecoveryEvidence())) return BINDINGS_KEPT
    const binding = await bindings.findBinding(String(localPath))
    return binding ? bindings.disconnectBindingSafely(binding) : { ok: false, error: 'binding not found' }
  })

  channels.handle('sync-get-vault-connections', async () => {
    // An empty answer would be taken for no connections at all.
    if (!(await verifyRecoveryEvidence()))
      throw failure('SyncSelectiveRecoveryRequiredError', 'sync_recovery_evidence_unverified')
    const recovered = await bindingControls.recoverPendingDisconnect(getDb())
    if (recovered && !recovered.ok) {
      console.error('[sync] failed to recover an interrupted disconnect', recovered.code)
      throw failure('SyncDisconnectRecoveryRequiredError', 'sync_disconnect_recovery_required')
    }
    await bindings.healMovedVault()
    const connections = Object.fromEntries(bindings.connections())
    const vault = getVaultPath()
    const current = await bindings.currentBinding()
    // Under the name by which the window knows its vault.
    return vault && current ? { ...connections, [vault]: current.remoteVaultId } : connections
  })
}
