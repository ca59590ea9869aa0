import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import { accountService } from './accounts.ts'
import { blobStore, type VaultEvent } from './blobs.ts'
import { certificateIn } from './certificate.ts'
import { accountDeletions } from './deletions.ts'
import { type Endpoint, type EndpointName, endpointsOf } from './endpoints.ts'
import { type Fault, faultPlan } from './faults.ts'
import { firstConnections } from './first-connections.ts'
import { vaultHistory } from './history.ts'
import { serviceLies } from './lies.ts'
import { MAX_CIPHERTEXT_BYTES } from './messages.ts'
import { publications } from './publications.ts'
import { realtime } from './realtime.ts'
import { notFound, Refusal } from './refusal.ts'
import { stateStore } from './states.ts'
import { openStorage } from './storage.ts'
import { vaultCatalogue } from './vaults.ts'

interface LoggedRequest {
  time: number
  method: string
  /** With the query. */
  path: string
  endpoint?: EndpointName
  account?: string
  /** Only the headers that belong to the protocol. */
  headers: Record<string, string>
  /** Text as it came, other contents in base64. */
  body: string
  status: number
  code?: string
  fault?: Fault['kind']
}

interface Answer {
  status: number
  body: object | null
  headers?: Record<string, string>
}

const PAGE = /^http:\/\/yorv\.localhost(:\d+)?$/
const ALLOWED_HEADER = /^(authorization|content-type|x-yorv-[a-z-]+)$/
const COMPRESSED_FROM = 1024
/** Sealed files in Base64, within JSON. */
const LARGE_BODY = 2 * MAX_CIPHERTEXT_BYTES

const refusal = ({ status, code, message, details }: Refusal): Answer => ({
  status,
  body: { error: { code, message }, ...details },
})

/** Browsers let a page read only what these headers allow. */
function crossOriginHeaders({ headers }: IncomingMessage): Record<string, string> {
  const { origin = '' } = headers
  if (!PAGE.test(origin)) return {}
  const asked = headers['access-control-request-headers']?.split(',').map((name) => name.trim().toLowerCase()) ?? []
  return {
    'access-control-allow-origin': origin,
    'access-control-allow-methods': 'GET, POST, PUT, DELETE',
    'access-control-allow-headers': asked.filter((name) => ALLOWED_HEADER.test(name)).join(', '),
    'access-control-expose-headers': 'retry-after, content-encoding',
  }
}

async function bodyOf(request: IncomingMessage) {
  const chunks: Buffer[] = []
  for await (const chunk of request) chunks.push(chunk as Buffer)
  return Buffer.concat(chunks)
}

function send(request: IncomingMessage, response: ServerResponse, { status, body, headers }: Answer, cut: boolean) {
  const isContent = Buffer.isBuffer(body)
  let bytes = isContent ? body : Buffer.from(status === 204 ? '' : JSON.stringify(body))
  const compressed =
    !isContent && bytes.length >= COMPRESSED_FROM && /\bgzip\b/.test(`${request.headers['accept-encoding']}`)
  if (compressed) bytes = gzipSync(bytes)
  response.writeHead(status, {
    ...crossOriginHeaders(request),
    ...(status !== 204 && {
      'content-type': isContent ? 'application/octet-stream' : 'application/json',
      'content-length': bytes.length + (cut ? 1 : 0),
    }),
    ...(compressed && { 'content-encoding': 'gzip' }),
    ...headers,
  })
  // Browsers silently repeat a request whose connection closes before the answer begins. So cut it after its headers.
  if (cut) response.write(bytes.subarray(0, 1), () => response.destroy())
  else response.end(bytes)
}

/**
 * A sync service for tests. It shares no code with the program: a mistake that both make would go unseen.
 * Started again in the same folder, it has the same address, certificate and data.
 */
export async function startSyncService(folder: string) {
  mkdirSync(folder, { recursive: true })
  const certificate = certificateIn(folder)
  const storage = openStorage(folder)
  const accounts = accountService(storage)
  const news: [vault: string, event: VaultEvent][] = []
  const tell = (vault: string, event: VaultEvent) => void news.push([vault, event])
  const blobs = blobStore(
    storage,
    (account) => ({ limit: accounts.storageLimit(account), used: vaults.bytesUsed(account) }),
    tell,
  )
  const connections = firstConnections(storage, blobs)
  const states = stateStore(storage, blobs, tell)
  const vaults = vaultCatalogue(storage, blobs)
  const deletions = accountDeletions(storage, accounts, vaults)
  const history = vaultHistory(storage, vaults.headRevision)
  const honest = publications(storage, (account) => {
    const limit = accounts.storageLimit(account)
    return limit === null ? Infinity : limit - vaults.bytesUsed(account)
  })
  const { publishing, lies } = serviceLies(storage, honest)
  const endpoints = Object.entries(
    endpointsOf({ accounts, deletions, vaults, history, publishing, blobs, connections, states }),
  ) as [EndpointName, Endpoint][]
  const faults = faultPlan<EndpointName>()
  const logPath = join(folder, 'requests.jsonl')
  let offline = false

  async function handle(request: IncomingMessage, response: ServerResponse) {
    const body = await bodyOf(request)
    const { method = '', url = '', headers } = request
    const { pathname, searchParams } = new URL(url, 'https://127.0.0.1')
    const found = endpoints.find(([, { method: known, path }]) => known === method && path.test(pathname))
    const fault = found && faults.next(found[0])
    let account: string | undefined

    const answer = (): Answer => {
      if (method === 'OPTIONS') return { status: 204, body: null }
      if (fault?.kind === 'redirect') return { status: 307, body: {}, headers: { location: fault.to } }
      if (fault?.kind === 'refuse') {
        const { status, code, retryAfter } = fault
        const later = retryAfter === undefined ? undefined : { 'retry-after': `${retryAfter}` }
        return { ...refusal(new Refusal(status, code)), headers: later }
      }
      if (fault?.kind === 'cut-request') return { status: 200, body: {} }
      try {
        if (!found) throw notFound()
        const [, endpoint] = found
        if (!endpoint.open) account = accounts.authenticate(headers.authorization)
        if (body.length > (endpoint.isLarge ? LARGE_BODY : MAX_CIPHERTEXT_BYTES)) throw new Refusal(413, 'too_large')
        if (endpoint.takes && headers['content-type'] !== endpoint.takes)
          throw new Refusal(415, 'invalid_request', 'another content type')
        const call = {
          headers,
          path: endpoint.path.exec(pathname)!.slice(1),
          query: Object.fromEntries(searchParams),
          body,
          account: account ?? '',
        }
        const result = storage.atomically(() => endpoint.answer(call))
        const isPending = result && 'status' in result && result.status === 'in_progress'
        return { status: isPending ? 202 : 200, body: result }
      } catch (error) {
        if (error instanceof Refusal) return refusal(error)
        console.error('[sync-service]', error)
        return refusal(new Refusal(500, 'server'))
      }
    }

    if (fault?.kind === 'delay') await wait(fault.milliseconds)
    const result = answer()
    const entry: LoggedRequest = {
      time: Date.now(),
      method,
      path: url,
      endpoint: found?.[0],
      account,
      headers: Object.fromEntries(
        Object.entries(headers).flatMap(([key, value]) => (key.startsWith('x-yorv-') ? [[key, `${value}`]] : [])),
      ),
      body: body.toString(headers['content-type'] === 'application/json' ? 'utf8' : 'base64'),
      status: result.status,
      code: (result.body as { error?: { code: string } } | null)?.error?.code,
      fault: fault?.kind,
    }
    appendFileSync(logPath, `${JSON.stringify(entry)}\n`)
    send(request, response, result, fault?.kind === 'cut-request' || fault?.kind === 'cut-answer')
    tellNews(headers['x-yorv-client-instance']?.toString())
  }

  const server = createServer({ key: certificate.key, cert: certificate.certificate }, (request, response) => {
    // A client that hangs up needs no answer.
    handle(request, response).catch(() => response.destroy())
  })
  server.on('connection', (socket) => {
    if (offline) socket.destroy()
  })
  const sockets = realtime({
    server,
    authenticate: accounts.authenticate,
    blobs,
    atomically: storage.atomically,
    onFrame: () => tellNews(),
  })
  function tellNews(device?: string) {
    for (const [vault, event] of news.splice(0)) sockets.tell(vault, event, device)
  }
  const portPath = join(folder, 'port')
  const port = existsSync(portPath) ? Number(readFileSync(portPath, 'utf8')) : 0
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve))
  const address = server.address() as AddressInfo
  writeFileSync(portPath, `${address.port}`)
  const origin = `https://127.0.0.1:${address.port}`

  return {
    origin,
    folder,
    certificatePath: certificate.path,
    /** With these variables the program uses this service, and its two processes trust the certificate. */
    environment(browser: string) {
      const script = join(folder, 'browser')
      const trust = `--ignore-certificate-errors-spki-list=${certificate.keyHash}`
      writeFileSync(script, `#!/bin/sh\nexec '${browser}' '${trust}' "$@"\n`, { mode: 0o755 })
      return { YORV_SYNC_URL: origin, YORV_BROWSER: script, NODE_EXTRA_CA_CERTS: certificate.path }
    },

    mails: accounts.mails,
    confirm: accounts.confirm,
    requests: () =>
      existsSync(logPath)
        ? readFileSync(logPath, 'utf8')
            .split('\n')
            .filter(Boolean)
            .map((line) => JSON.parse(line) as LoggedRequest)
        : [],

    lies,
    play: faults.play,
    stopFaults: faults.stop,
    faultsLeft: faults.left,
    goOffline() {
      offline = true
      sockets.closeAll()
      server.closeAllConnections()
    },
    goOnline() {
      offline = false
    },
    holdDeletions: deletions.hold,
    finishDeletions: () => storage.atomically(deletions.finish),
    expireTokens: accounts.expireTokens,
    limitStorage: accounts.limitStorage,
    loseObject: (vault: string, revision: number, bytesLeft: number | null = null) =>
      history.loseObject(vault, revision, bytesLeft),
    retireHistory: (vault: string) => storage.atomically(() => history.retire(vault)),
    raiseEpoch: (vault: string) => storage.atomically(() => vaults.raiseEpoch(vault)),
    enableVault: (vault: string, enabled: boolean) =>
      storage.run('UPDATE vaults SET enabled = ? WHERE id = ?', Number(enabled), vault),
    deleteVault: (vault: string) => storage.atomically(() => vaults.delete(vault)),

    blobs: {
      allowCapabilities: blobs.allow,
      retireManifest: blobs.retireManifest,
      lose: blobs.loseBlob,
      spoil: blobs.spoilBlob,
      expireLeases: connections.expireLeases,
      expireBatches: connections.expireBatches,
      list: (vault: string) =>
        storage.rows<{ id: string; version: number; deletedAt: number | null }>(
          'SELECT id, version, deletedAt FROM blobs WHERE vault = ? ORDER BY cursor',
          vault,
        ),
      vaults: () => storage.rows<{ id: string; name: string }>('SELECT id, name FROM blobVaults ORDER BY createdAt'),
    },
    sockets: { count: sockets.count, mute: sockets.mute, closeAll: sockets.closeAll },

    async stop() {
      sockets.closeAll()
      const closed = new Promise((resolve) => server.close(resolve))
      server.closeAllConnections()
      await closed
      storage.close()
    },
  }
}

export type SyncService = Awaited<ReturnType<typeof startSyncService>>
