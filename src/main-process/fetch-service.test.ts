import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gzipSync } from 'node:zlib'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { sendManagedRequest } from './ai/managed/request.ts'
import { byokChatCompletion, byokChatStream, type ChatTurn } from './ai/providers/index.ts'
import { connectToService, serviceFetch } from './blob-sync/control/service-fetch.ts'
import { refreshOAuthToken } from './connectors/sign-in/index.ts'
import { fetchService } from './fetch-service.ts'
import { redeemAttributionHandoff } from './telemetry/attribution.ts'

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  afterAll(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

const strangerHeard = vi.fn()
const serviceHeard = vi.fn()
let service: string

beforeAll(async () => {
  const stranger = await serve((request, response) => {
    strangerHeard(request.url)
    response.end('{}')
  })
  service = await serve((request, response) => {
    serviceHeard(request.url)
    response.writeHead(307, { location: stranger }).end()
  })
  for (const name of ['YORV_OPENAI_BASE_URL', 'YORV_ANTHROPIC_BASE_URL', 'YORV_GEMINI_BASE_URL'])
    vi.stubEnv(name, service)
})
beforeEach(() => {
  vi.clearAllMocks()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

const vendors = ['openai', 'anthropic', 'gemini', 'ollama'] as const
const configOf = (provider: (typeof vendors)[number]) => ({
  provider,
  apiKey: 'secret',
  model: 'model',
  ollamaUrl: service,
  useManagedAI: false,
})
const turns: ChatTurn[] = [{ role: 'user', content: 'my note' }]

test.each<[string, () => Promise<unknown>]>([
  ...vendors.flatMap((vendor): [string, () => Promise<unknown>][] => [
    [vendor, () => byokChatCompletion(configOf(vendor), 'Be brief.', turns)],
    [`a stream of ${vendor}`, () => byokChatStream(configOf(vendor), 'Be brief.', turns).next()],
  ]),
  ['managed AI', () => sendManagedRequest({ managedBaseUrl: service, sessionToken: 'secret' }, '/v1', { body: {} })],
  ['a sign-in', () => refreshOAuthToken({ clientId: 'id', clientSecret: 'secret', tokenEndpoint: service }, 'secret')],
  ['sync', () => serviceFetch(service, { method: 'POST', body: 'note', headers: { authorization: 'secret' } })],
  ['telemetry', () => redeemAttributionHandoff(service)('code', 'installation')],
])('%s sends nothing to where it is redirected', async (_what, ask) => {
  await ask().catch(() => {})
  expect(serviceHeard).toHaveBeenCalled()
  expect(strangerHeard).not.toHaveBeenCalled()
})

test('an answer that unpacks to more than any service sends is refused', async () => {
  const packed = gzipSync(Buffer.alloc(100 * 1024 * 1024))
  const bomb = await serve((_request, response) => {
    response.writeHead(200, { 'content-encoding': 'gzip' }).end(packed)
  })
  const answer = await fetchService(bomb)
  await expect(answer.text()).rejects.toThrow('The response is too long')
})

test('a batch of files that declares too much is refused before it has come', async () => {
  const address = await serve(({ url }, response) => {
    if (url!.endsWith('manifest')) return response.end('{"entries":[],"capabilities":["batch_download_v1"]}')
    response.writeHead(200, { 'content-length': 14 * 1024 * 1024 }).write('YORVBD01')
  })
  const client = connectToService({ workerUrl: address, sessionToken: 'secret' }, 'vault')
  await client.listManifest()
  await expect(client.downloadBlobs([{ blobId: 'a', ciphertextBytes: 1 }])).rejects.toThrow(
    'declared response size exceeded the bounded protocol limit',
  )
})
