import { isAbsolute, parse, resolve } from 'node:path'
import type { BindingEndpoint, SyncRunConnection } from '#shared/sync/service/index.ts'
import type { ConnectionSetupRecord } from './types.ts'

const LONGEST_PATH = 4096

/** Whether a folder and a cloud vault can be bound to each other at all. */
export function isValidBindingEndpoint(value: unknown): value is BindingEndpoint {
  const { localPath, remoteVaultId } = (value ?? {}) as Partial<Record<keyof BindingEndpoint, unknown>>
  if (typeof localPath !== 'string' || typeof remoteVaultId !== 'string') return false
  if (localPath.length > LONGEST_PATH || localPath.includes('\0') || !isAbsolute(localPath)) return false
  const folder = resolve(localPath)
  return parse(folder).root !== folder && /^[^\u0000-\u001f\u007f-\u009f]{1,200}$/u.test(remoteVaultId)
}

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
