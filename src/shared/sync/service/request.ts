import { buildClientHeaders } from './client-identity.ts'
import { TransportError, transportErrorFromResponse } from './transport-error.ts'

interface FetcherOptions extends RequestInit {
  /** A response that declares a longer body may come without it. */
  mostBytes?: number
}

export type Fetcher = (url: string, init: FetcherOptions) => Promise<Response>

/** How a client reaches the service, and as whom. The token is asked for at each request. */
export interface ServiceAccess {
  baseUrl: string
  fetcher: Fetcher
  getSessionToken(): string | null | undefined
}

export interface ServiceRequest extends Pick<FetcherOptions, 'mostBytes'> {
  method: string
  body?: unknown
  token?: string | null
  signal?: AbortSignal
  headers?: Record<string, string>
}

/** The response, if its status is one of success. Every failure is a `TransportError`. */
export async function requestSyncService(
  fetcher: Fetcher,
  url: string,
  { method, body, token, signal, headers, mostBytes }: ServiceRequest,
): Promise<Response> {
  const response = await send(fetcher, url, {
    method,
    headers: {
      ...buildClientHeaders(),
      ...headers,
      ...(body !== undefined && { 'content-type': 'application/json' }),
      ...(token && { authorization: `Bearer ${token}` }),
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    ...(signal && { signal }),
    ...(mostBytes && { mostBytes }),
  })
  if (!response.ok) throw await transportErrorFromResponse(response)
  return response
}

async function send(fetcher: Fetcher, url: string, init: FetcherOptions): Promise<Response> {
  try {
    return await fetcher(url, init)
  } catch (error) {
    const message = error instanceof Error && error.message ? error.message : 'network failure'
    throw new TransportError(message, 'network', { retryable: true })
  }
}

export function requireToken({ getSessionToken }: Pick<ServiceAccess, 'getSessionToken'>): string {
  const token = getSessionToken()
  if (!token) throw new TransportError('not authenticated', 'auth')
  return token
}
