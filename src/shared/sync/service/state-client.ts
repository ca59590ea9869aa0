import { buildClientHeaders } from './client-identity.ts'
import type { ServiceAccess } from './request.ts'
import type { SyncRunTrigger } from './runs.ts'
import { errorMessageOf, mayRetry, readErrorBody, TransportError, type TransportErrorCode } from './transport-error.ts'

/** A sealed setting or capture. */
export interface StateSyncEntity {
  key: string
  ciphertextB64: string
  updatedAt: number
}

export interface StatePullPage {
  entities: (StateSyncEntity & { cursor: number })[]
  cursor?: number
  hasMore: boolean
  resyncRequired?: boolean
}

/** Settings and captures of the blob engine. A failure to reach the service is passed on as it is. */
export function createStateSyncClient(access: ServiceAccess, { trigger }: { trigger?: SyncRunTrigger } = {}) {
  async function ask(path: string, init: RequestInit): Promise<unknown> {
    const token = access.getSessionToken()
    const headers = {
      ...buildClientHeaders(),
      ...(trigger && { 'x-yorv-sync-trigger': trigger }),
      'content-type': 'application/json',
      ...(token && { authorization: `Bearer ${token}` }),
    }
    const response = await access.fetcher(`${access.baseUrl}/api/state/${path}`, { ...init, headers })
    if (!response.ok) throw await stateErrorFromResponse(response)
    return response.json()
  }

  return {
    push: (vaultId: string, entities: readonly StateSyncEntity[], signal?: AbortSignal) =>
      ask('push', { method: 'POST', body: JSON.stringify({ vaultId, entities }), signal }) as Promise<{
        pushed: number
        cursor: number
      }>,
    pull: (vaultId: string, since: number, signal?: AbortSignal) =>
      ask(`pull?${new URLSearchParams({ vault: vaultId, since: String(since) })}`, {
        method: 'GET',
        signal,
      }) as Promise<StatePullPage>,
  }
}

const TOLD_CODES = ['auth', 'conflict', 'not_found', 'network', 'server'] as const

async function stateErrorFromResponse(response: Response): Promise<TransportError> {
  const { status } = response
  const body = await readErrorBody(response, () => {})
  let code: TransportErrorCode = TOLD_CODES.find((known) => known === body.error?.code) ?? 'server'
  if (status === 401) code = 'auth'
  if (status === 429) code = 'network'
  return new TransportError(errorMessageOf(body, response), code, {
    retryable: mayRetry(status),
  })
}
