import { useEffect, useState } from 'react'
import { appStore } from '#core/workspace/index.ts'
import { isActiveRunState } from '#shared/sync/service/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { StatusView } from './status-view.tsx'
import { type GatedAction, VaultPasswordForm } from '../../screens/panel/vault-password-form.tsx'
import { VaultPicker } from './vault-picker.tsx'

/** The blob engine's settings of a signed-in account. Whatever touches the cloud waits for the vault password. */
export function LegacySyncPanel() {
  const store = syncSessionStore()
  const vaultPath = appStore((state) => state.vaultPath)
  const connectedId = store.connectedVaultIdFor(vaultPath)
  const [gated, setGated] = useState<GatedAction | null>(null)
  const { syncLifecycleHydrated, syncing, activeRun, syncControlPending } = store
  const isRunning = syncing || (activeRun !== null && isActiveRunState(activeRun.state))
  const isEndpointBusy = !syncLifecycleHydrated || isRunning || syncControlPending

  useEffect(() => {
    void syncSessionStore.getState().fetchVaults()
  }, [])
  useEffect(() => {
    const { refreshDeletionDecisions, refreshConflicts } = syncSessionStore.getState()
    void refreshDeletionDecisions()
    void refreshConflicts()
  }, [vaultPath, connectedId])

  const gate = (action: GatedAction) => (store.session?.vaultKey ? void action.run() : setGated(action))

  if (gated) return <VaultPasswordForm gated={gated} onDone={() => setGated(null)} />
  if (!connectedId) return <VaultPicker vaultPath={vaultPath} isEndpointBusy={isEndpointBusy} gate={gate} />
  return <StatusView isEndpointBusy={isEndpointBusy} gate={gate} />
}
