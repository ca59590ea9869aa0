import http from 'node:http'
import https from 'node:https'
import { Readable } from 'node:stream'
import { limitResponse } from '#shared/limit-response.ts'
import {
  createSyncServiceClient,
  type Fetcher,
  type SyncCredentials,
  type SyncServiceClient,
} from '#shared/sync/service/index.ts'

const STALLED_MS = 60_000
/** The list of a large vault's files comes as one response. */
const MOST_BYTES = 256 * 1024 * 1024
const WITHOUT_BODY = new Set([204, 205, 304])

/**
 * `fetch` for the sync service. A request may take as long as it likes while something moves; one that stands still
 * would hold its folder for ever. A response that is cut off fails here, as every failure of the network.
 */
export const serviceFetch: Fetcher = (url, { method, headers, body, signal, mostBytes = MOST_BYTES }) =>
  new Promise((resolve, reject) => {
    const fail = (error: unknown) => reject(signal?.aborted ? signal.reason : error)
    const options = {
      method,
      headers: Object.fromEntries(new Headers(headers)),
      timeout: STALLED_MS,
      ...(signal && { signal }),
    }
    const request = (url.startsWith('https:') ? https : http).request(url, options, (response) => {
      const status = response.statusCode!
      const received = Object.entries(response.headers).map(
        ([name, value]) => [name, String(value)] as [string, string],
      )
      const init = { status, headers: new Headers(received) }
      if (Number(response.headers['content-length'] ?? 0) > mostBytes) {
        response.destroy()
        return resolve(new Response(null, init))
      }
      limitResponse(new Response(Readable.toWeb(response) as ReadableStream), MOST_BYTES)
        .arrayBuffer()
        .then((bytes) => resolve(new Response(WITHOUT_BODY.has(status) ? null : bytes, init)))
        .catch(fail)
    })
    request.on('timeout', () => request.destroy(new Error('network timeout')))
    request.on('error', fail)
    request.end(body ?? undefined)
  })

export type ConnectToService = (
  account: Pick<SyncCredentials, 'workerUrl' | 'sessionToken'>,
  remoteVaultId: string,
) => SyncServiceClient

export const connectToService: ConnectToService = ({ workerUrl, sessionToken }, remoteVaultId) =>
  createSyncServiceClient(
    { baseUrl: workerUrl, fetcher: serviceFetch, getSessionToken: () => sessionToken },
    remoteVaultId,
  )
