import { isServerOrigin, requireVaultId } from '#shared/sync/binding/index.ts'
import { FoundationHttpError } from './http-error.ts'
import { readResponseBody } from './read-response-body.ts'
import { isIntegerIn, isSha256Hex } from './rules.ts'

const SYNC_API_PATH = '/api/sync/v1/vaults'
export const JSON_BODY_LIMIT = 64 * 1024
/** For pages of changes or items, and the list of cloud vaults. */
export const PAGE_BODY_LIMIT = 5 * 1024 * 1024
const ERROR_BODY_LIMIT = 16 * 1024
const DEFAULT_TIMEOUT_MS = 30_000
const MAX_TIMEOUT_MS = 120_000
/** What a slow line carries in a second. */
const SLOWEST_BYTES = 20_000
const MAX_RETRY_AFTER_MS = 24 * 60 * 60 * 1000

export interface AccountBinding {
  accountId: string
  serverOrigin: string
}

export interface SyncCredential extends AccountBinding {
  token: string
}

export interface RequestOptions {
  fetch: typeof fetch
  /** Cancels every request of the client. */
  signal?: AbortSignal
  /** Called before and after each request, so that no response is used for another account. */
  credential: () => Promise<SyncCredential | null> | SyncCredential | null
  timeoutMs?: number
}

interface Exchange {
  path: string
  maxBytes: number
  method?: string
  headers?: Record<string, string>
  body?: string | Uint8Array<ArrayBuffer>
  /** The size of the transferred content. A larger one gets more time. */
  contentBytes?: number
}

/** The code of the service's error, if the body holds one. */
function errorCode(body: Uint8Array): string {
  try {
    const { error } = JSON.parse(new TextDecoder().decode(body)) as { error?: { code?: unknown } }
    const code = error?.code
    if (typeof code === 'string' && /^[a-z][a-z0-9_]{0,63}$/.test(code)) return code
  } catch {
    // A proxy may answer with any text.
  }
  return 'request_failed'
}

function retryAfterMs(value: string | null): number | null {
  return value !== null && /^\d+$/.test(value) ? Math.min(Number(value) * 1000, MAX_RETRY_AFTER_MS) : null
}

function parseJson(response: Response, body: Uint8Array): unknown {
  const mediaType = response.headers.get('content-type')?.split(';', 1)[0]!.trim().toLowerCase()
  try {
    if (mediaType === 'application/json') return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(body))
  } catch {
    // Refused below.
  }
  throw new FoundationHttpError('invalid_response')
}

/** Rejects as soon as the signal is aborted, even if the promise never settles. */
function untilAborted<T>(signal: AbortSignal, promise: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason as Error)
    if (signal.aborted) return abort()
    signal.addEventListener('abort', abort, { once: true })
    promise.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort))
  })
}

/** Requests for one account, to the service itself or about one of its cloud vaults. */
export class SyncRequests {
  readonly #account: AccountBinding
  readonly #options: RequestOptions
  readonly #timeoutMs: number
  readonly #baseUrl: string

  constructor({ accountId, serverOrigin }: AccountBinding, options: RequestOptions, vaultId?: string) {
    if (typeof accountId !== 'string' || !accountId || accountId.length > 256 || !isServerOrigin(serverOrigin)) {
      throw new FoundationHttpError('invalid_binding')
    }
    this.#timeoutMs = options.timeoutMs ?? DEFAULT_TIMEOUT_MS
    if (!isIntegerIn(this.#timeoutMs, 1, MAX_TIMEOUT_MS)) throw new FoundationHttpError('invalid_request')
    this.#account = { accountId, serverOrigin }
    this.#options = options
    this.#baseUrl = serverOrigin + SYNC_API_PATH + (vaultId === undefined ? '' : `/${requireVaultId(vaultId)}`)
  }

  async credential(): Promise<SyncCredential> {
    const credential = await this.#options.credential()
    const { accountId, serverOrigin } = this.#account
    if (
      credential?.accountId !== accountId ||
      credential.serverOrigin !== serverOrigin ||
      !isSha256Hex(credential.token)
    ) {
      throw new FoundationHttpError('credentials_changed')
    }
    return { accountId, serverOrigin, token: credential.token }
  }

  async json(exchange: Exchange): Promise<unknown> {
    const { response, body } = await this.#exchange(exchange)
    return parseJson(response, body)
  }

  async bytes(exchange: Exchange): Promise<Uint8Array> {
    const { response, body } = await this.#exchange(exchange)
    if (response.headers.get('content-type') !== 'application/octet-stream') {
      throw new FoundationHttpError('invalid_response')
    }
    return body
  }

  /** The answer of a request that succeeded. */
  async #exchange(exchange: Exchange): Promise<{ response: Response; body: Uint8Array }> {
    const timeout = AbortSignal.timeout(
      this.#timeoutMs + Math.ceil(((exchange.contentBytes ?? 0) / SLOWEST_BYTES) * 1000),
    )
    const { signal: clientSignal } = this.#options
    const signal = clientSignal ? AbortSignal.any([clientSignal, timeout]) : timeout
    const abortCode = () => (clientSignal?.aborted ? 'request_aborted' : 'request_timeout')
    try {
      signal.throwIfAborted()
      const answer = await this.#send(exchange, signal)
      await untilAborted(signal, this.credential())
      signal.throwIfAborted()
      const { response, body } = answer
      if (response.ok) return answer
      throw new FoundationHttpError(errorCode(body), response.status, retryAfterMs(response.headers.get('retry-after')))
    } catch (error) {
      if (error instanceof FoundationHttpError) throw error
      throw new FoundationHttpError(signal.aborted ? abortCode() : 'invalid_or_unavailable_response')
    }
  }

  async #send({ path, maxBytes, method = 'GET', headers, body }: Exchange, signal: AbortSignal) {
    const { token } = await untilAborted(signal, this.credential())
    const response = await this.#options.fetch(this.#baseUrl + path, {
      method,
      headers: { ...headers, Authorization: `Bearer ${token}` },
      ...(body !== undefined && { body }),
      redirect: 'error',
      credentials: 'omit',
      cache: 'no-store',
      signal,
    })
    const limit = response.ok ? maxBytes : ERROR_BODY_LIMIT
    return { response, body: await readResponseBody(response, limit, signal, true) }
  }
}
