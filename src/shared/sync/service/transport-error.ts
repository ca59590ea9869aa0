import { errorText } from '../../result.ts'

const CODES = ['auth', 'conflict', 'not_found', 'network', 'remote_object_missing', 'server'] as const

export type TransportErrorCode = (typeof CODES)[number] | 'quota_exceeded' | 'unknown'

/** The account's storage, which the service reports when it is full. */
export interface StorageQuota {
  plan: string
  used: number
  limit: number | null
}

/** The error of a failed request to the sync service. */
export class TransportError extends Error {
  override name = 'TransportError'
  readonly code: TransportErrorCode
  readonly quota?: StorageQuota
  /** The same request may succeed later. */
  readonly retryable: boolean

  constructor(
    message: string,
    code: TransportErrorCode = 'unknown',
    { quota, retryable = false }: { quota?: StorageQuota; retryable?: boolean } = {},
  ) {
    super(message)
    this.code = code
    this.quota = quota
    this.retryable = retryable
  }
}

export const UNREACHABLE_TEXT = 'Could not reach the sync server. Check your internet connection and try again.'

/** What users read of a failed request. Without a response, the error holds only the platform's "Failed to fetch". */
export const syncErrorText = (error: unknown): string =>
  error instanceof TransportError && error.code === 'network' ? UNREACHABLE_TEXT : errorText(error)

/** What an error response of the service says, as far as it has the expected form. */
export interface ErrorBody {
  error?: { message?: unknown; code?: unknown }
  plan?: unknown
  used?: unknown
  limit?: unknown
}

/** Never throws: many error responses come from a proxy and are no JSON. */
export async function readErrorBody(response: Response, failed: (error: unknown) => void): Promise<ErrorBody> {
  try {
    const body: unknown = await response.json()
    return typeof body === 'object' && body !== null ? body : {}
  } catch (error) {
    failed(error)
    return {}
  }
}

export const errorMessageOf = (body: ErrorBody, { status }: Response): string =>
  typeof body.error?.message === 'string' && body.error.message ? body.error.message : `HTTP ${status}`

export const mayRetry = (status: number) => status >= 500 || status === 408 || status === 429

const CODE_OF_STATUS: Partial<Record<number, TransportErrorCode>> = {
  401: 'auth',
  403: 'auth',
  404: 'not_found',
  409: 'conflict',
  413: 'quota_exceeded',
}

export async function transportErrorFromResponse(response: Response): Promise<TransportError> {
  const body = await readErrorBody(response, (error) =>
    console.warn('[sync] failed to parse worker error response body', error),
  )
  const told = body.error?.code
  let code: TransportErrorCode = CODES.find((known) => known === told) ?? 'server'
  let quota: StorageQuota | undefined
  if (told === 'storage_quota_exceeded') {
    code = 'quota_exceeded'
    const { plan, used, limit } = body
    if (typeof plan === 'string' && typeof used === 'number')
      quota = { plan, used, limit: typeof limit === 'number' ? limit : null }
  }
  if (code === 'server') code = CODE_OF_STATUS[response.status] ?? code
  return new TransportError(errorMessageOf(body, response), code, { quota, retryable: mayRetry(response.status) })
}
