import {
  createAccountClient,
  createVaultsClient,
  destructiveFailure,
  TransportError,
  type ServiceAccess,
} from '#shared/sync/service/index.ts'
import { handleChecked } from '../../channels/index.ts'
import type { AccountSession } from '../account-session.ts'
import { SyncSelectiveRecoveryRequiredError } from '../binding-identity.ts'
import type { RecoveryGate } from '../changes/index.ts'
import type { Context } from '../context.ts'
import {
  createDestructiveActionExecutor,
  type DestructiveActionAdapter,
  type DestructiveSession,
} from '../destructive-actions/executor.ts'
import { deleteAccountSchema, deleteRemoteVaultSchema } from '../input-schemas.ts'
import type { SyncRunCoordinator } from '../run-coordinator.ts'
import type { SyncPreferences } from './preferences.ts'
import { serviceFetch } from './service-fetch.ts'
import { forgetDeletedAccount } from './sign-out.ts'
import type { SyncBindings } from './sync-bindings.ts'

interface Given extends Pick<Context, 'channels' | 'getDb'> {
  preferences: SyncPreferences
  session: AccountSession
  coordinator: SyncRunCoordinator
  gate: Pick<RecoveryGate, 'verifyRecoveryEvidence'>
  bindings: SyncBindings
  cleanupLocalState: DestructiveActionAdapter['cleanupLocalState']
}

const accessOf = ({ workerUrl, sessionToken }: DestructiveSession): ServiceAccess => ({
  baseUrl: workerUrl,
  fetcher: serviceFetch,
  getSessionToken: () => sessionToken,
})

const isMissing = (error: unknown) => error instanceof TransportError && error.code === 'not_found'

/** Deletes a cloud vault or the account, over the session that the main process holds. */
export function registerDeletionChannels(given: Given): void {
  const { channels, preferences, session, coordinator, gate, bindings, cleanupLocalState } = given
  const deletion = createDestructiveActionExecutor({
    ...preferences,
    coordinator,
    loadSession: session.current,
    async listBindings() {
      if (!(await gate.verifyRecoveryEvidence()))
        throw new SyncSelectiveRecoveryRequiredError('sync_recovery_evidence_unverified')
      return [...bindings.connections()].map(([localPath, remoteVaultId]) => ({ localPath, remoteVaultId }))
    },
    disconnectBinding: bindings.disconnectBindingSafely,
    cleanupLocalState,
    listRemoteVaults: (by) => createVaultsClient(accessOf(by)).listVaults(),
    deleteRemoteVault: (by, remoteVaultId) => createVaultsClient(accessOf(by)).deleteVault(remoteVaultId),
    deleteAccount: (by, operationId) => createAccountClient(accessOf(by)).deleteAccount(operationId),
    getAccountDeletionStatus: (baseUrl, operationId) =>
      createAccountClient({ baseUrl, fetcher: serviceFetch, getSessionToken: () => null }).getAccountDeletionStatus(
        operationId,
      ),
    clearSession: () => forgetDeletedAccount(given),
    isRemoteVaultMissing: isMissing,
    isAccountMissing: isMissing,
  })

  handleChecked(
    channels,
    'sync-delete-remote-vault',
    {
      schema: deleteRemoteVaultSchema,
      refusal: destructiveFailure(
        'remote_vault_delete',
        'scope_mismatch',
        'The cloud-vault deletion request was invalid.',
      ),
    },
    async (_page, request) =>
      (await gate.verifyRecoveryEvidence())
        ? deletion.execute({ kind: 'remote_vault_delete', ...request })
        : destructiveFailure(
            'remote_vault_delete',
            'recovery_required',
            'Sync recovery evidence could not be verified. Yorv preserved it and did not delete the cloud vault.',
          ),
  )
  handleChecked(
    channels,
    'sync-delete-account',
    {
      schema: deleteAccountSchema,
      refusal: destructiveFailure('account_delete', 'scope_mismatch', 'The account deletion request was invalid.'),
    },
    async (_page, request) =>
      (await gate.verifyRecoveryEvidence())
        ? deletion.execute({ kind: 'account_delete', ...request })
        : destructiveFailure(
            'account_delete',
            'recovery_required',
            'Sync recovery evidence could not be verified. Yorv preserved it and did not delete the account.',
          ),
  )
  channels.handle('sync-get-destructive-action-status', async () =>
    (await gate.verifyRecoveryEvidence()) ? deletion.reconcile() : deletion.status(),
  )
}
