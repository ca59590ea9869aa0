import { errorText } from '../../result.ts'
import { type Fetcher, requireToken, type ServiceAccess } from './request.ts'
import { errorMessageOf, readErrorBody, TransportError, type TransportErrorCode } from './transport-error.ts'

/** Carries the id of one deletion through all its attempts and the questions about it. */
const ACCOUNT_DELETION_HEADER = 'x-yorv-account-deletion-operation'

/** The account as the service sends it. */
export interface AccountInfo {
  plan?: string
  storageBytesUsed?: number
  storageLimit?: number | null
  [more: string]: unknown
}

export type DeletionOutcome = 'completed' | 'in_progress' | 'unknown'

const isOutcome = (status: unknown): status is DeletionOutcome =>
  status === 'completed' || status === 'in_progress' || status === 'unknown'

/** Sends no client identity, unlike the other clients. */
export function createAccountClient(access: ServiceAccess) {
  const ask = (method: string, path: string, headers: Record<string, string>) =>
    send(access.fetcher, `${access.baseUrl}/api/account${path}`, { method, headers })
  const authorized = () => ({ authorization: `Bearer ${requireToken(access)}` })

  return {
    fetchAccount: async () => (await (await ask('GET', '', authorized())).json()) as AccountInfo,

    async deleteAccount(operationId?: string): Promise<DeletionOutcome> {
      const headers = { ...authorized(), ...(operationId && { [ACCOUNT_DELETION_HEADER]: operationId }) }
      const response = await ask('DELETE', '', headers)
      if (response.status !== 202) return 'completed'
      return (await statusOf(response)) === 'in_progress' ? 'in_progress' : 'unknown'
    },

    /** Needs no token, since the session may be gone by now. */
    async getAccountDeletionStatus(operationId: string): Promise<DeletionOutcome> {
      const status = await statusOf(await ask('GET', '/deletion-status', { [ACCOUNT_DELETION_HEADER]: operationId }))
      if (!isOutcome(status)) throw new TransportError('Invalid account deletion status response.', 'server')
      return status
    },
  }
}

async function send(fetcher: Fetcher, url: string, init: RequestInit): Promise<Response> {
  let response: Response
  try {
    response = await fetcher(url, init)
  } catch (error) {
    throw new TransportError(errorText(error), 'network')
  }
  if (!response.ok) throw await accountErrorFromResponse(response)
  return response
}

async function statusOf(response: Response): Promise<unknown> {
  const body = (await response.json().catch(() => null)) as { status?: unknown } | null
  return body?.status
}

const CODE_OF_STATUS: Partial<Record<number, TransportErrorCode>> = { 401: 'auth', 403: 'auth', 404: 'not_found' }

async function accountErrorFromResponse(response: Response): Promise<TransportError> {
  const body = await readErrorBody(response, (error) =>
    console.warn('[sync] failed to parse account error response body', error),
  )
  const told = body.error?.code
  const code = CODE_OF_STATUS[response.status] ?? (told === 'auth' || told === 'not_found' ? told : 'server')
  return new TransportError(errorMessageOf(body, response), code)
}
