import { once } from 'node:events'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { Client, StreamableHTTPClientTransport, type ClientOptions } from '@modelcontextprotocol/client'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createKeystore } from '#desktop/system/keystore.ts'
import { noteBaseName } from '#shared/paths/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { openIndexDatabase, type IndexDatabase } from '../../database/index.ts'
import { createReaderJobs } from '../../indexing/reader/reader-jobs.ts'
import type { Context } from '../context.ts'
import { createLocalMcpServer, type LocalMcpServer } from './local-mcp-server.ts'
import { createMcpTokenStore } from './token-store.ts'
import { createMcpVaultReader } from './vault-reader.ts'

let port: number
let vault: string
let index: IndexDatabase
let server: LocalMcpServer
let copied: string
const contentTypes = new Set<string | null>()

function save(name: string, text: string, modified = 1): void {
  const path = join(vault, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  index.upsertNote({ path, title: noteBaseName(path), created: 1, modified })
  index.getDb().prepare('INSERT INTO notes_fts VALUES (?, ?, ?)').run(path, noteBaseName(path), text)
}

async function findFreePort(): Promise<number> {
  const probe = createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  const { port: free } = probe.address() as AddressInfo
  await new Promise((resolve) => probe.close(resolve))
  return free
}

beforeEach(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue()
  port = await findFreePort()
  const folder = tempFolder()
  vault = join(folder, 'vault')
  index = openIndexDatabase(':memory:')
  const keystore = createKeystore({ fetchKey: async () => new Uint8Array(32), log() {} })
  await keystore.ready
  const jobs = createReaderJobs(index.getDb())
  const indexing = {
    longRead: async (...query: Parameters<typeof jobs.query>) => jobs.query(...query),
    reader: {
      searchContent: async (...search: Parameters<typeof jobs.searchContent>) => jobs.searchContent(...search),
    },
  } as unknown as Context['indexing']
  server = createLocalMcpServer({
    version: '1.2.3',
    copyText: async (text) => void (copied = text),
    tokenStore: createMcpTokenStore(join(folder, 'data/mcp/access-token.bin'), keystore),
    reader: createMcpVaultReader({ getSetting: () => 'Attic' as never, getVaultPath: () => vault, index, indexing }),
  })
})
afterEach(async () => {
  await server.stop()
  index.getDb().close()
  vi.restoreAllMocks()
})

async function connect(options?: ClientOptions): Promise<Client> {
  await server.copyToken()
  const client = new Client({ name: 'test', version: '1' }, options)
  const transport = new StreamableHTTPClientTransport(new URL(server.getStatus().endpoint), {
    requestInit: { headers: { Authorization: `Bearer ${copied}` } },
    async fetch(...asked) {
      const response = await fetch(...asked)
      contentTypes.add(response.headers.get('content-type'))
      return response
    },
  })
  await client.connect(transport)
  onTestFinished(() => client.close())
  return client
}

async function call(client: Client, name: string, input: Record<string, unknown> = {}): Promise<unknown> {
  const { structuredContent, content, isError } = await client.callTool({ name, arguments: input })
  return isError ? (content[0] as { text: string }).text : structuredContent
}

test.each<[string, ClientOptions | undefined]>([
  ['the older', undefined],
  ['the newer', { versionNegotiation: { mode: 'auto' } }],
])('the official client lists, searches and reads visible notes by %s protocol', async (_version, options) => {
  save('Garden/Beans.md', 'Beans like the sun', 3)
  save('Plan.markdown', 'Buy beans', 5)
  save('Secret/Diary.md', 'beans beans beans', 9)
  save('Secret/folder.yorv-keys', '{}')
  save('.yorv/Beans.md', 'beans')
  save('Attic/Beans.md', 'beans', 9)
  save('Long.md', 'x'.repeat(250_000), 1)
  symlinkSync(tempFolder(), join(vault, 'elsewhere'))
  await server.configure(true, port)

  const client = await connect(options)
  const { tools } = await client.listTools()
  expect(tools.map(({ name, annotations }) => [name, annotations?.readOnlyHint])).toEqual([
    ['yorv_list_notes', true],
    ['yorv_search_notes', true],
    ['yorv_read_note', true],
  ])
  expect(await call(client, 'yorv_list_notes', { limit: 2 })).toEqual({
    notes: [
      { path: 'Plan.markdown', title: 'Plan', created: 1, modified: 5 },
      { path: 'Garden/Beans.md', title: 'Beans', created: 1, modified: 3 },
    ],
    total: 3,
  })
  expect(await call(client, 'yorv_list_notes', { folder: '/Garden/' })).toMatchObject({ total: 1 })
  expect(await call(client, 'yorv_list_notes', { modifiedAfter: 4 })).toMatchObject({ total: 1 })
  const found = (await call(client, 'yorv_search_notes', { query: ' beans ' })) as { results: { path: string }[] }
  expect(found.results.map(({ path }) => path).toSorted()).toEqual(['Garden/Beans.md', 'Plan.markdown'])
  expect(await call(client, 'yorv_read_note', { path: 'Garden/Beans.md' })).toEqual({
    path: 'Garden/Beans.md',
    content: 'Beans like the sun',
    truncated: false,
  })
  expect(await call(client, 'yorv_read_note', { path: 'Long.md' })).toMatchObject({ truncated: true })

  for (const [path, message] of [
    ['../x.md', 'Note path is outside the vault.'],
    [join(vault, 'Plan.markdown'), 'Use a vault-relative note path.'],
    ['elsewhere/x.md', 'Note path resolves outside the vault.'],
    ['New.md', 'Note was not found in the Yorv index.'],
    ['Secret/Diary.md', 'Protected and internal notes are not available through MCP.'],
    ['.yorv/Beans.md', 'Protected and internal notes are not available through MCP.'],
  ])
    expect(await call(client, 'yorv_read_note', { path })).toBe(message)
  expect(contentTypes).not.toContain('text/event-stream')
})

/** Sends headers that `fetch` would not. */
const statusOf = (path: string, headers: Record<string, string>, localAddress?: string) =>
  new Promise<number | undefined>((resolve, reject) =>
    request({ port: port, path, method: 'POST', headers, localAddress, agent: false }, (response) => {
      response.resume()
      resolve(response.statusCode)
    })
      .on('error', reject)
      .end('{}'),
  )

test('nobody gets in without the token, from another host or from a web page', async () => {
  mkdirSync(vault)
  await server.configure(true, port)
  await server.copyToken()
  const authorization = `bearer ${copied}`
  const json = { authorization, 'content-type': 'application/json' }
  expect(await statusOf('/', json)).toBe(404)
  expect(await statusOf('/mcp', {})).toBe(401)
  expect(await statusOf('/mcp', { authorization: `${authorization}x` })).toBe(401)
  expect(await statusOf('/mcp', { ...json, host: 'evil.example' })).toBe(403)
  expect(await statusOf('/mcp', { ...json, origin: 'http://evil.example' })).toBe(403)
  expect(await statusOf('/mcp?x=1', json)).toBe(400)
  // The token may have been given to another user who listened at the port before. From another address of this
  // machine, nobody can say who asks.
  expect(await statusOf('/mcp?x=1', json, '127.0.0.2')).toBe(403)

  server.regenerateToken()
  expect(await statusOf('/mcp', json)).toBe(401)
  await server.copyToken()
  expect(authorization).not.toContain(copied)
})

test('the server follows its settings, and says why it does not run', async () => {
  mkdirSync(vault)
  void server.configure(true, 80)
  await server.configure(true, port)
  expect(server.getStatus()).toEqual({
    state: 'running',
    port: port,
    endpoint: `http://127.0.0.1:${port}/mcp`,
    keychainAvailable: true,
  })
  const other = createLocalMcpServer({
    version: '1',
    copyText: async () => {},
    tokenStore: { isAvailable: () => true, getOrCreate: () => 'x', regenerate: () => 'x' },
    reader: createMcpVaultReader({} as Context),
  })
  await other.configure(true, port)
  expect(other.getStatus()).toMatchObject({
    state: 'error',
    error: expect.stringContaining('Another program uses port'),
  })

  // A client that keeps its connection open.
  await connect()
  await server.configure(false, port)
  expect(server.getStatus().state).toBe('disabled')
  await other.configure(true, port)
  expect(other.getStatus()).not.toHaveProperty('error')
  await other.stop()
})
