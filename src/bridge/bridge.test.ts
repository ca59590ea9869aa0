import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket as Socket } from 'ws'
import { tempFolder } from '#tests/temp-folder.ts'
import { createChannels, type Channels, type Page } from '#main/channels'
import { startPageServer, type PageServer } from '#main/pages'
import { bridgeTable, type AppBridge, type EventName } from '#shared/channels'
import { buildBridge } from './build-bridge.ts'
import { connect } from './connection.ts'

let folder: string
let server: PageServer
let cookie: string
let channels: Channels
let pages: { leave(): void }[]

const start = async (port?: number) => {
  channels = createChannels()
  server = await startPageServer({
    pageFrom: folder,
    bridgeFile: join(folder, 'bridge.js'),
    assets: () => Promise.reject(new Error('No files here')),
    channels,
    secret: 'secret',
    port,
  })
  cookie = `yorv-${server.port}=secret`
}

/** Runs the page's side of the bridge in this process. */
function openPage(windowId = 'first', mode = 'main'): AppBridge {
  let socket: Socket
  let left = false
  const connection = connect(() => {
    socket = new Socket(`ws://127.0.0.1:${server.port}/bridge?window=${windowId}&mode=${mode}`, {
      headers: { host: 'yorv.localhost', origin: 'http://yorv.localhost', cookie },
    })
    // A failed attempt also closes the socket, and that is handled.
    socket.onerror = () => {}
    // The timer of a page that was closed still runs in this process.
    if (left) leave()
    return socket as unknown as WebSocket
  })
  const bridge = buildBridge(connection, {
    getPlatform: () => 'linux',
    getPathForFile: () => '',
    inlineAutocorrectSuggestions: async () => ({ suggestions: [] }),
  })
  const leave = () => {
    left = true
    socket.onclose = null
    socket.onerror = () => {}
    socket.terminate()
  }
  pages.push({ leave })
  return bridge
}

const handle = (name: string, handler: (page: Page, ...args: never[]) => unknown) =>
  channels.registry.handle(name as 'read-file', handler as never)
const broadcast = (event: EventName, payload?: unknown) =>
  (channels.pages.broadcast as (event: EventName, payload?: unknown) => void)(event, payload)

beforeEach(async () => {
  folder = tempFolder()
  await writeFile(join(folder, 'bridge.js'), '')
  pages = []
  await start()
})

afterEach(async () => {
  for (const page of pages) page.leave()
  await server.close()
})

test('the bridge has every member', () => {
  const bridge = openPage()
  const own = ['getPlatform', 'getPathForFile', 'inlineAutocorrectSuggestions']
  expect(Object.keys(bridge).toSorted()).toEqual([...Object.keys(bridgeTable), ...own].toSorted())
})

test('values cross in both directions as they are', async () => {
  const value = {
    date: new Date(0),
    noDate: new Date(Number.NaN),
    nothing: null,
    absent: undefined,
    numbers: [Number.NaN, Number.NEGATIVE_INFINITY, -0, 2n ** 70n],
    text: '\u0001d0 \ud800 ☃',
    list: ['\u0001m', ['\u0001t']],
    bytes: [new Uint8Array([1, 2, 3]), new Float32Array([0.5, 2]), new ArrayBuffer(0)],
    map: new Map<unknown, unknown>([['a', new Set([new Date(1)])]]),
    error: Object.assign(new Error('too far'), { code: 7 }),
    ['__proto__']: { own: new Date(2) },
  }
  let arrived: unknown[] = []
  handle('read-file', (_page, ...args) => {
    arrived = args
    return args[0]
  })
  const answer = await openPage().readFile(value as never)
  expect(arrived).toStrictEqual([value])
  expect(answer).toStrictEqual(value)
  const many = Buffer.alloc(12_000_000, 'notes')
  const returned = (await openPage('third').readFile(many as never)) as unknown as Uint8Array
  expect(many.equals(returned)).toBe(true)
  // A view of part of a larger buffer: the rest must not be sent.
  const part = new Uint8Array([9, 1, 2, 9]).subarray(1, 3)
  const echoed = (await openPage('second').readFile(part as never)) as unknown as Uint8Array
  expect(echoed.buffer.byteLength).toBe(2)
})

test('arguments are shaped, and answers come in any order', async () => {
  const received: unknown[] = []
  for (const name of ['ask-brain-stream', 'sync-get-run-status', 'is-fullscreen', 'connector:list']) {
    handle(name, (_page, ...args) => {
      received.push([name, ...args])
      return name === 'ask-brain-stream' ? new Promise((resolve) => setTimeout(resolve, 20, 'slow')) : name
    })
  }
  const bridge = openPage()
  const answered: unknown[] = []
  const note = (answer: unknown) => answered.push(answer)
  await Promise.all([
    // These requests are sent before the socket is open.
    bridge.askBrainStream('why').then(note),
    bridge.syncGetRunStatus('7').then(note),
    bridge.isFullScreen().then(note),
    bridge.connector.list().then(note),
  ])
  expect(received).toEqual([
    ['ask-brain-stream', 'why', null, [], ''],
    ['sync-get-run-status', { runId: '7' }],
    ['is-fullscreen'],
    ['connector:list'],
  ])
  expect(answered).toEqual(['sync-get-run-status', 'is-fullscreen', 'connector:list', 'slow'])
})

test('a long list arrives whole', async () => {
  const list = Array.from({ length: 12_345 }, (_, id) => ({ id }))
  handle('read-file', () => list)
  const bridge = openPage()
  expect(await bridge.readFile('/vault')).toEqual(list)
})

test('a list that is made in pieces arrives whole or not at all', async () => {
  handle('read-file', async function* (_page, path) {
    yield [1, 2]
    if (path === '/unreadable') throw new Error('EACCES')
    yield [[3]]
  })
  const bridge = openPage()
  expect(await bridge.readFile('/vault')).toEqual([1, 2, [3]])
  await expect(bridge.readFile('/unreadable')).rejects.toThrow('EACCES')
})

test('failures reach the caller with their text and code', async () => {
  handle('read-file', () => {
    throw Object.assign(new Error('Access denied: path is outside the vault'), { code: 'EACCES' })
  })
  handle('path-exists', () => () => 'a function')
  const bridge = openPage()
  await expect(bridge.readFile('x')).rejects.toMatchObject({
    message: 'Access denied: path is outside the vault',
    code: 'EACCES',
  })
  await expect(bridge.pathExists('x')).rejects.toThrow('cannot be sent')
  await expect(bridge.deleteFile('x')).rejects.toThrow("No handler registered for 'delete-file'")
})

test('events keep their order, and each subscription ends by itself', async () => {
  handle('is-fullscreen', () => true)
  const [first, second] = [openPage(), openPage('second', 'quick-capture')]
  const heard: unknown[] = []
  const remove = first.onFullScreenChanged((on) => heard.push(['one', on]))
  first.onFullScreenChanged((on) => heard.push(['two', on]))
  first.onContextMenuCommand((...args) => heard.push(args))
  second.onScratchpadChanged((...args) => heard.push(['second', ...args]))
  await Promise.all([first.isFullScreen(), second.isFullScreen()])
  broadcast('fullscreen-changed', true)
  channels.pages.main()?.send('context-menu-command', { command: 'open', path: 'a.md' })
  await first.isFullScreen()
  remove()
  remove()
  broadcast('fullscreen-changed', false)
  channels.pages.broadcastExcept(channels.pages.main()!, 'scratchpad-changed')
  await Promise.all([first.isFullScreen(), second.isFullScreen()])
  expect(heard).toEqual([['one', true], ['two', true], ['open', 'a.md'], ['two', false], ['second']])
})

test('of several tabs, the one that asked last gets the dialogs', async () => {
  handle('is-fullscreen', () => true)
  const tabs = { first: openPage(), second: openPage('second') }
  for (const name of ['second', 'first'] as const) {
    await tabs[name].isFullScreen()
    expect(channels.pages.main()?.windowId).toBe(name)
  }
})

test('a window that reloads has a new page, and the old one is gone', async () => {
  const seen: Page[] = []
  const gone = vi.fn()
  handle('is-fullscreen', (page) => {
    seen.push(page)
    page.onGone(gone)
    return true
  })
  await openPage().isFullScreen()
  pages[0]!.leave()
  await openPage().isFullScreen()
  expect(gone).toHaveBeenCalledTimes(1)
  expect(seen.map(({ windowId, alive }) => [windowId, alive])).toEqual([
    ['first', false],
    ['first', true],
  ])
  expect(channels.pages.all()).toEqual([seen[1]])
  seen[0]!.onGone(gone)
  expect(gone).toHaveBeenCalledTimes(2)
})

test('when the connection is lost, what waits fails, and the page connects again until the program ends', async () => {
  let asked = () => {}
  const arrived = new Promise<Page>((resolve) => {
    asked = () => resolve(channels.pages.main()!)
  })
  let answer: unknown = new Promise(() => {})
  handle('is-fullscreen', () => {
    asked()
    return answer
  })
  const bridge = openPage()
  const lost = 'The connection to the main process was lost'
  const waiting = expect(bridge.isFullScreen()).rejects.toThrow(lost)
  const page = (await arrived) as Page & { leave(): void }
  page.leave()
  await waiting
  answer = true
  await vi.waitFor(async () => expect(await bridge.isFullScreen()).toBe(true))

  const { port } = server
  await server.close()
  // Another program takes the port.
  await start(port)
  handle('is-fullscreen', () => true)
  await expect(bridge.isFullScreen()).rejects.toThrow(lost)
})
