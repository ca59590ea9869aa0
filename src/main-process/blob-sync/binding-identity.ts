import { isAbsolute, parse, resolve } from 'node:path'
import { sha256Hex } from '#shared/sync/sha256.ts'
import type { BindingEndpoint } from '#shared/sync/service/index.ts'

export const textFingerprint = (text: string): string => sha256Hex(text)

/** Keys a binding in all that is stored about it. The path is taken as it is, so it must be the canonical one. */
export const bindingFingerprint = ({ localPath, remoteVaultId }: BindingEndpoint): string =>
  sha256Hex(`${localPath}\0${remoteVaultId}`)

export function isValidBindingEndpoint(value: unknown): value is BindingEndpoint {
  const { localPath, remoteVaultId } = (value ?? {}) as Record<string, unknown>
  return (
    typeof localPath === 'string' &&
    localPath.length <= 4096 &&
    !localPath.includes('\0') &&
    isAbsolute(localPath) &&
    parse(localPath).root !== resolve(localPath) &&
    isRemoteVaultId(remoteVaultId)
  )
}

const isRemoteVaultId = (id: unknown): id is string =>
  typeof id === 'string' && /^[^\u0000-\u001f\u007f-\u009f]{1,200}$/u.test(id)

export const isRecoveryIdentity = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9-]{1,200}$/.test(value)

/** What an interrupted sync left can't be trusted. The reason is a token such as "sync_recovery_evidence_unverified". */
export class SyncSelectiveRecoveryRequiredError extends Error {
  override readonly name = 'SyncSelectiveRecoveryRequiredError'
  readonly code = 'recovery_required'
}
