import type { SyncResult } from '#shared/sync/service/index.ts'
import type { AccountSession } from '../account-session.ts'
import type { RecoveryGate } from '../changes/index.ts'
import type { Context } from '../context.ts'
import {
  LAST_CONNECTION_COMPLETION_KEY,
  type ConnectionControl,
  type ConnectionSetupStore,
} from '../first-connection/index.ts'
import type { SyncRunCoordinator } from '../run-coordinator.ts'
import { DISCONNECT_JOURNAL_KEY, DISCONNECTED_BINDINGS_KEY, PAUSED_BINDINGS_KEY } from './binding-controls.ts'
import type { SyncPreferences } from './preferences.ts'
import type { SyncBindings } from './sync-bindings.ts'
import { vaultConnectionRegistry } from './vault-connection-registry.ts'

interface Given extends Pick<Context, 'getDb'> {
  preferences: SyncPreferences
  session: AccountSession
  coordinator: SyncRunCoordinator
  gate: Pick<RecoveryGate, 'verifyRecoveryEvidence'>
  bindings: SyncBindings
  setups: ConnectionSetupStore
  connection: Pick<ConnectionControl, 'cancelConnectionSetup'>
}

/** Removes what holds for one account and must not reach the next one. */
export async function forgetAccount({
  getDb,
  preferences,
  session,
}: Pick<Given, 'getDb' | 'preferences' | 'session'>): Promise<void> {
  await vaultConnectionRegistry.clearConnections(getDb())
  await session.clear()
  for (const key of [PAUSED_BINDINGS_KEY, DISCONNECT_JOURNAL_KEY, LAST_CONNECTION_COMPLETION_KEY])
    if (preferences.getPreference(key)) await preferences.setPreference(key, '')
}

/** Also deletes the folders' connections, since a deleted account can't use them again. */
export async function forgetDeletedAccount(given: Parameters<typeof forgetAccount>[0]): Promise<void> {
  await forgetAccount(given)
  await given.preferences.setPreference(DISCONNECTED_BINDINGS_KEY, '')
}

const refuse = (error: string) => ({ ok: false, error }) as const

/** Disconnects every folder and forgets the account. A folder that can't be disconnected keeps the user signed in. */
export const createSignOut = (given: Given) => async (): Promise<SyncResult> => {
  const { coordinator, gate, bindings, setups, connection } = given
  if (!(await gate.verifyRecoveryEvidence())) {
    return refuse('Sync recovery evidence could not be verified. Yorv preserved it and kept the account connected.')
  }
  if (coordinator.exclusiveLeaseStatus())
    return refuse('Finish the pending account or cloud-vault deletion before signing out.')
  const run = bindings.activeRun()
  if (run) {
    coordinator.cancel(run.runId)
    await coordinator.waitForTerminal(run.runId)
  }
  const setup = await setups.load()
  if (setup) {
    const canceled = await connection.cancelConnectionSetup(setup.id)
    if (!canceled.ok) return canceled
  }
  for (const [localPath, remoteVaultId] of bindings.connections()) {
    const disconnected = await bindings.disconnectBindingSafely({ localPath, remoteVaultId })
    if (!disconnected.ok) return refuse(disconnected.message)
  }
  await forgetAccount(given)
  return { ok: true }
}
