import { errorText } from '#shared/result.ts'
import { fetchService } from '../../fetch-service.ts'
import { serviceAddresses } from '../../service-addresses.ts'
import { ManagedAIError } from '../providers/ai-error.ts'
import type { AIConfig } from '../providers/types.ts'

function httpError(status: number, code: string): ManagedAIError {
  if (status === 429) {
    return code === 'quota_exceeded'
      ? new ManagedAIError('Managed AI: quota_exceeded', { code, errorType: 'rate_limit', transient: false })
      : new ManagedAIError('Managed AI: rate_limited (429)', { code, errorType: 'rate_limit', transient: true })
  }
  if (status === 503 && code === 'service_at_capacity')
    return new ManagedAIError('Managed AI: service_at_capacity', { code, errorType: 'rate_limit', transient: false })
  const isServerError = status >= 500 && status < 600
  const types: Record<number, 'auth' | 'parse'> = { 400: 'parse', 401: 'auth', 402: 'auth' }
  return new ManagedAIError(`Managed AI: ${code} (${status})`, {
    code,
    errorType: isServerError ? 'network' : (types[status] ?? 'unknown'),
    transient: isServerError,
  })
}

export async function managedHttpError(response: Response): Promise<ManagedAIError> {
  const body = (await response.json().catch(() => null)) as { error?: unknown } | null
  return httpError(response.status, body?.error ? String(body.error) : 'http_error')
}

type Account = Pick<AIConfig, 'managedBaseUrl' | 'sessionToken'>

export const managedAddress = ({ managedBaseUrl }: Account): string | undefined =>
  managedBaseUrl || serviceAddresses().managedAI

/** Sends a request in the name of the signed-in account. Without an address or an account, nothing is sent. */
export async function sendManagedRequest(
  account: Account,
  path: string,
  { body, headers, signal }: { body?: unknown; headers?: Record<string, string>; signal?: AbortSignal } = {},
): Promise<Response> {
  const base = managedAddress(account)
  if (!base)
    throw new ManagedAIError('Managed AI: no service is set up', {
      errorType: 'auth',
      transient: false,
      code: 'not_set_up',
    })
  if (!account.sessionToken)
    throw new ManagedAIError('Managed AI: missing session token', { errorType: 'auth', transient: false })
  try {
    return await fetchService(base + path, {
      method: body ? 'POST' : 'GET',
      headers: {
        Authorization: `Bearer ${account.sessionToken}`,
        ...(body ? { 'Content-Type': 'application/json' } : {}),
        ...headers,
      },
      body: body ? JSON.stringify(body) : undefined,
      signal,
    })
  } catch (error) {
    throw new ManagedAIError(`Managed AI: network error (${errorText(error)})`, {
      errorType: 'network',
      transient: true,
    })
  }
}
