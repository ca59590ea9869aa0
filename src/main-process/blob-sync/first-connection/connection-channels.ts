import { handleChecked, type ChannelRegistry } from '../../channels/index.ts'
import type { RecoveryGate } from '../changes/index.ts'
import {
  confirmConnectionSchema,
  connectionStatusSchema,
  previewConnectionSchema,
  recoverConnectionSchema,
  setupIdSchema,
} from '../input-schemas.ts'
import type { SyncRunCoordinator } from '../run-coordinator.ts'
import type { ConnectionControl } from './connection-control.ts'

const refuse = (error: string) => ({ ok: false, error }) as const

/** Serves the requests with which a window connects a folder to a cloud vault. */
export function registerConnectionChannels(
  channels: ChannelRegistry,
  control: ConnectionControl,
  gate: Pick<RecoveryGate, 'verifyRecoveryEvidence'>,
  coordinator: Pick<SyncRunCoordinator, 'exclusiveLeaseStatus'>,
): void {
  const isDeleting = () => coordinator.exclusiveLeaseStatus() !== null

  handleChecked(
    channels,
    'sync-preview-connection',
    { schema: previewConnectionSchema, refusal: refuse('Invalid connection preview request.') },
    async (_page, request) => {
      if (isDeleting())
        return refuse('Finish the pending account or cloud-vault deletion before connecting another vault.')
      if (!(await gate.verifyRecoveryEvidence())) {
        return refuse('Sync recovery evidence could not be verified. Review it before connecting another vault.')
      }
      return control.preview(request)
    },
  )
  handleChecked(
    channels,
    'sync-confirm-connection',
    { schema: confirmConnectionSchema, refusal: refuse('Invalid connection confirmation request.') },
    async (_page, request) => {
      if (isDeleting()) return refuse('Finish the pending account or cloud-vault deletion before activating sync.')
      if (!(await gate.verifyRecoveryEvidence())) {
        return {
          ok: false,
          code: 'recovery_required',
          recoveryRequired: true,
          error: 'Sync recovery evidence could not be verified. Review it before activating sync.',
        }
      }
      return control.confirm(request)
    },
  )
  handleChecked(
    channels,
    'sync-cancel-connection',
    { schema: setupIdSchema, refusal: refuse('Invalid connection cancellation request.') },
    (_page, { setupId }) =>
      isDeleting()
        ? refuse('Finish the pending account or cloud-vault deletion before changing setup.')
        : control.cancelConnectionSetup(setupId),
  )
  handleChecked(
    channels,
    'sync-get-connection-status',
    { schema: connectionStatusSchema, refusal: refuse('Invalid connection status request.') },
    (_page, { setupId }) => control.readConnectionStatus(setupId),
  )
  handleChecked(
    channels,
    'sync-acknowledge-connection',
    { schema: setupIdSchema, refusal: refuse('Invalid connection completion acknowledgement.') },
    (_page, { setupId }) => control.acknowledge(setupId),
  )
  handleChecked(
    channels,
    'sync-recover-connection',
    { schema: recoverConnectionSchema, refusal: refuse('Invalid connection recovery request.') },
    (_page, request) => control.recover(request),
  )
}
