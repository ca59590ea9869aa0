import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterEach, expect, test } from 'vitest'
import { createServiceFetch } from './service-fetch.ts'

let server: Server | undefined

async function serve(listener: RequestListener): Promise<string> {
  server = createServer(listener)
  await new Promise<void>((resolve) => server!.listen(0, '127.0.0.1', resolve))
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}
afterEach(() => {
  server?.closeAllConnections()
  server?.close()
})

test('a large body arrives whole, with its length', async () => {
  const body = 'ä'.repeat(5_000_000)
  const url = await serve((request, response) => {
    const { 'content-length': length, 'x-as': as } = request.headers
    void text(request).then((received) => response.end(JSON.stringify({ isWhole: received === body, length, as })))
  })
  const response = await createServiceFetch()(url, { method: 'PUT', body, headers: { 'x-as': 'me' } })
  expect(await response.json()).toEqual({ isWhole: true, length: '10000000', as: 'me' })
})

test('a request on which nothing moves fails, before and within the response', async () => {
  const url = await serve((request, response) => {
    if (request.url === '/half') response.write('{"half":')
  })
  const fetcher = createServiceFetch(100)
  for (const path of ['/', '/half']) {
    const answer = fetcher(url + path, { method: 'GET' }).then((response) => response.json())
    await expect(answer).rejects.toThrow('the sync service stopped responding')
  }
})

test('a request that takes long but moves is waited for', async () => {
  const url = await serve((_request, response) => {
    let left = 8
    const next = () => {
      response.write('.')
      if (--left > 0) setTimeout(next, 150)
      else response.end()
    }
    next()
  })
  const response = await createServiceFetch(1000)(url, { method: 'GET' })
  expect(await response.text()).toBe('........')
})
