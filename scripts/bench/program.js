import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync } from 'node:fs'
import { request as httpRequest } from 'node:http'
import { fileURLToPath } from 'node:url'
import { createServer } from 'vite'
import { WebSocket } from 'ws'
import { aliases } from '../aliases.js'

const root = fileURLToPath(new URL('../..', import.meta.url))

let vite
/** A module of the program, as written. */
export async function load(path) {
  vite ??= await createServer({
    root,
    configFile: false,
    logLevel: 'error',
    appType: 'custom',
    resolve: { alias: aliases },
    server: { middlewareMode: true, ws: false, watch: null },
    optimizeDeps: { noDiscovery: true },
  })
  return vite.ssrLoadModule(path)
}

/** Starts the built program without windows and comes in as a page would. */
export async function startProgram(folder) {
  mkdirSync(folder, { recursive: true })
  const environment = { ...process.env, HOME: folder, XDG_CONFIG_HOME: folder, YORV_BROWSER: '/none' }
  for (const name of ['DISPLAY', 'YORV_TEST_USER_DATA_PATH', 'YORV_TEST_VAULT_PATH']) delete environment[name]
  const blocks = fileURLToPath(new URL('measure-blocks.js', import.meta.url))
  // With the heap that ./yorv gives it.
  const child = spawn(
    process.execPath,
    ['--initial-old-space-size=96', '--import', blocks, `${root}dist/main/main.js`],
    {
      env: environment,
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    },
  )
  process.once('exit', () => child.kill())
  let log = ''
  const address = await new Promise((resolve, reject) => {
    for (const output of [child.stdout, child.stderr]) {
      output.on('data', (text) => {
        log += text
        const found = /http:\/\/\S+\/enter\?\S+/.exec(log)
        if (found) resolve(new URL(found[0]))
      })
    }
    child.once('exit', () => reject(new Error(`The program has ended:\n${log}`)))
  })

  const { port } = address
  const host = address.host
  const enter = httpRequest({
    host: '127.0.0.1',
    port,
    path: address.pathname + address.search,
    headers: { host },
  }).end()
  const [entered] = await once(enter, 'response')
  const cookie = entered.headers['set-cookie'][0].split(';')[0]
  entered.resume()
  const headers = { host, origin: address.origin, cookie }
  const { connect } = await load('/src/bridge/connection.ts')
  // The connection tries again by itself, also after the program has ended.
  const page = connect(() =>
    new WebSocket(`ws://127.0.0.1:${port}/bridge?window=bench`, { headers }).on('error', () => {}),
  )

  return {
    request: (channel, ...args) => page.request(channel, args),
    /** The next time this event comes. */
    next: (event) =>
      new Promise((resolve) => {
        const stop = page.subscribe(event, (payload) => {
          stop()
          resolve(payload)
        })
      }),
    /** How long the main process was busy without a pause, each time since the last question. */
    async blocks() {
      child.send('blocks')
      const [found] = await once(child, 'message')
      return found
    },
    log: () => log,
    async stop() {
      child.kill()
      await once(child, 'exit')
    },
  }
}
