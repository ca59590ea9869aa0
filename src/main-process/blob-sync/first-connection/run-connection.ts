import type { BindingEndpoint, SyncRunConnection } from '#shared/sync/service/index.ts'
import type { ConnectionSetupRecord } from './types.ts'

export type RunConnectionCheck =
  | { ok: true; endpoint: BindingEndpoint & { provisional: boolean } }
  | { ok: false; code: string; message: string }

const refuse = (code: string, message: string): RunConnectionCheck => ({ ok: false, code, message })

const STALE_SETUP = 'This sync setup is stale or no longer available. Review it and try again.'

/** Which folder and cloud vault a run is for: those of the stored setup, or those of the open vault. */
export function validateRunConnection(
  { vaultId, connection }: { vaultId?: string; connection?: SyncRunConnection },
  host: { vaultPath: string | null; remoteVaultId: string | null; setup: ConnectionSetupRecord | null },
): RunConnectionCheck {
  if (connection?.kind === 'provisional') {
    const { setup } = host
    if (setup?.id !== connection.setupId || (setup.stage !== 'confirmed' && setup.stage !== 'snapshot_ready'))
      return refuse('provisional_setup_invalid', STALE_SETUP)
    if (setup.mode === 'current_folder' && !setup.preflight.mergeAllowed) {
      return refuse(
        'provisional_setup_invalid',
        'This folder is not approved for a merge. Review the sync setup before continuing.',
      )
    }
    const { localPath, remoteVaultId } = setup
    if (vaultId !== remoteVaultId)
      return refuse('endpoint_mismatch', 'The pending sync setup no longer matches the selected remote vault.')
    return { ok: true, endpoint: { localPath, remoteVaultId, provisional: true } }
  }
  const { vaultPath: localPath, remoteVaultId } = host
  if (!localPath) return refuse('no_vault_path', 'No vault is open.')
  if (!remoteVaultId)
    return refuse('vault_not_connected', 'No vault is connected. Open sync settings to connect a vault.')
  if (vaultId && vaultId !== remoteVaultId)
    return refuse('endpoint_mismatch', 'The open vault connection changed. Review sync settings and try again.')
  return { ok: true, endpoint: { localPath, remoteVaultId, provisional: false } }
}
