import { request as requestHttp, type IncomingMessage } from 'node:http'
import { request as requestHttps } from 'node:https'
import { ReadableStream as NodeStream } from 'node:stream/web'
import { limitResponse } from '#shared/limit-response.ts'
import { refuseOtherUsers } from './other-users.ts'

/** Finds out that the server's machine is gone, where no answer could ever come. */
const KEEP_ALIVE = 30_000

/**
 * Sends JSON and waits for the response as long as it takes: `fetch` gives up after five minutes, in which a slow model
 * has hardly read the question. A redirect is returned, not followed.
 */
export const postPatiently = (url: string, body: object, signal?: AbortSignal): Promise<Response> =>
  new Promise((resolve, reject) => {
    const [send, connected] = url.startsWith('https:') ? [requestHttps, 'secureConnect'] : [requestHttp, 'connect']
    const headers = { 'Content-Type': 'application/json' }
    const request = send(url, { method: 'POST', headers, agent: false, signal })
    request.setSocketKeepAlive(true, KEEP_ALIVE)
    request.on('error', reject)
    request.on('response', (message: IncomingMessage) => {
      // The code that reads the body gets the error. Without this listener, the error would end the process if no code
      // reads it.
      message.on('error', () => {})
      resolve(limitResponse(new Response(NodeStream.from(message) as ReadableStream, { status: message.statusCode })))
    })
    request.on('socket', (socket) => {
      socket.once(connected, () => {
        refuseOtherUsers(socket).then(
          () => request.end(JSON.stringify(body)),
          (error) => request.destroy(error),
        )
      })
    })
  })
