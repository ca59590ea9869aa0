// Round trips over the bridge beside those of a bare WebSocket, in the same run, since machines differ.
// node scripts/bench/bridge.js
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createServer } from 'vite'
import { WebSocket, WebSocketServer } from 'ws'
import { aliases } from '../aliases.js'

const vite = await createServer({
  root: fileURLToPath(new URL('../..', import.meta.url)),
  configFile: false,
  logLevel: 'error',
  appType: 'custom',
  resolve: { alias: aliases },
  server: { middlewareMode: true, ws: false, watch: null },
  optimizeDeps: { noDiscovery: true },
})
const load = (path) => vite.ssrLoadModule(path)
const { createChannels } = await load('/src/main-process/channels/create-channels.ts')
const { startPageServer } = await load('/src/main-process/pages/server.ts')
const { connect } = await load('/src/bridge/connection.ts')

const folder = mkdtempSync(join(tmpdir(), 'yorv-bench-'))
writeFileSync(join(folder, 'bridge.js'), '')
const channels = createChannels()
channels.registry.handle('read-file', (_page, value) => value)
const rows = Array.from({ length: 100_000 }, (_, index) => ({
  id: index,
  path: `/home/user/vault/folder ${index % 100}/note ${index}.md`,
  title: `Note ${index}`,
  modified: 1_700_000_000_000 + index,
  bucket: null,
}))
channels.registry.handle('runtime:db:query', () => rows)
const server = await startPageServer({
  pageFrom: folder,
  bridgeFile: join(folder, 'bridge.js'),
  channels,
  secret: 'bench',
})
const headers = { host: 'yorv.localhost', origin: 'http://yorv.localhost', cookie: `yorv-${server.port}=bench` }
const bridge = connect(() => new WebSocket(`ws://127.0.0.1:${server.port}/bridge?window=bench`, { headers }))

const bareServer = new WebSocketServer({ host: '127.0.0.1', port: 0, perMessageDeflate: false })
await once(bareServer, 'listening')
let bareReply = null
bareServer.on('connection', (socket) =>
  socket.on('message', (data, binary) => socket.send(bareReply ?? data, { binary })),
)
const bare = new WebSocket(`ws://127.0.0.1:${bareServer.address().port}`)
await once(bare, 'open')
const bareTrip = (value) =>
  new Promise((resolve) => {
    bare.once('message', resolve)
    bare.send(value)
  })

/** Measures both in turns, so that neither has the quieter moments, and compares their medians. */
async function compare(name, times, own, other) {
  const taken = [[], []]
  for (let run = 0; run < times * 1.2; run++) {
    for (const [which, work] of [own, other].entries()) {
      const start = performance.now()
      await work()
      if (run >= times * 0.2) taken[which].push(performance.now() - start)
    }
  }
  const [bridgeTime, bareTime] = taken.map((list) => list.toSorted((a, b) => a - b)[list.length >> 1])
  const ratio = (bridgeTime / bareTime).toFixed(2)
  console.log(
    `${name}: ${bridgeTime.toFixed(3)} ms, bare socket ${bareTime.toFixed(3)} ms: ${ratio} times (at most 1.5)`,
  )
}

const small = 'x'.repeat(100)
const large = new Uint8Array(10_000_000).fill(7)
await compare(
  '100 bytes',
  3000,
  () => bridge.request('read-file', [small]),
  () => bareTrip(small),
)
await compare(
  '10 MB of bytes',
  50,
  () => bridge.request('read-file', [large]),
  () => bareTrip(large),
)
bareReply = JSON.stringify(rows)
await compare(
  '100,000 rows',
  9,
  () => bridge.request('runtime:db:query', ['SELECT …']),
  async () => {
    bareReply = JSON.stringify(rows)
    JSON.parse((await bareTrip('?')).toString())
  },
)

rmSync(folder, { recursive: true })
process.exit(0)
