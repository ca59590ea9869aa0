import { TransportError, type TransportErrorCode } from '#shared/sync/service/index.ts'

/** A frame of the live connection: one JSON object with its type. */
export interface Frame {
  type: string
  id?: string
  [more: string]: unknown
}

const CODES: Partial<Record<string, TransportErrorCode>> = {
  auth: 'auth',
  conflict: 'conflict',
  not_found: 'not_found',
  network: 'network',
  remote_object_missing: 'remote_object_missing',
  storage_quota_exceeded: 'quota_exceeded',
}

const mapServerErrorCode = (code: unknown): TransportErrorCode => (typeof code === 'string' && CODES[code]) || 'server'

export function errorOfFrame({ code: told, message, plan, used, limit }: Frame): TransportError {
  const code = mapServerErrorCode(told)
  const quota =
    code === 'quota_exceeded' && typeof plan === 'string'
      ? { plan, used: Number(used), limit: typeof limit === 'number' ? limit : null }
      : undefined
  return new TransportError(String(message), code, { quota, retryable: code === 'server' || code === 'network' })
}
