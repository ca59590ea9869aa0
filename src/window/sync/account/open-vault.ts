import { appStore } from '#core/workspace/index.ts'
import type { BindingEndpoint } from '#shared/sync/service/index.ts'
import type { SyncSessionState } from './session-state.ts'

export const openVaultPath = (): string | null => appStore.getState().vaultPath

/** The open vault with the cloud vault that the blob engine has connected it to, if any. */
export function openBinding({ vaultConnections }: Pick<SyncSessionState, 'vaultConnections'>): BindingEndpoint | null {
  const opened = openVaultPath()
  const remoteVaultId = opened && vaultConnections[opened]
  if (!remoteVaultId) return null
  // A folder that was opened through a link is listed twice. The main process calls it by its real name.
  const real = Object.keys(vaultConnections).find((path) => path !== opened && vaultConnections[path] === remoteVaultId)
  return { localPath: real ?? opened, remoteVaultId }
}

export const isSameBinding = (a: BindingEndpoint | null, b: BindingEndpoint | null): boolean =>
  a?.localPath === b?.localPath && a?.remoteVaultId === b?.remoteVaultId

export const isBindingPausedIn = (paused: readonly BindingEndpoint[], binding: BindingEndpoint | null): boolean =>
  binding !== null && paused.some((other) => isSameBinding(other, binding))
