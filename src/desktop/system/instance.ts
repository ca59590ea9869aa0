import { mkdirSync, openSync, rmSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { lockFile } from './native.ts'

export interface LaunchArguments {
  /** Relative file arguments count from here. */
  cwd: string
  argv: string[]
}

const LONGEST_SOCKET_PATH = 100
const LONGEST_WAIT = 10_000
const ACCEPTED = 'accepted'

/**
 * Lets only one process at a time use the data folder. A later process passes its arguments to the first one and should
 * end at once. If the first process is about to end, its `onArguments` returns false, and the later process waits until
 * it can take over.
 */
export async function claimInstance(
  folder: string,
  launch: LaunchArguments,
  onArguments: (launch: LaunchArguments) => boolean | void,
): Promise<'first' | 'handed over'> {
  mkdirSync(folder, { recursive: true })
  const path = socketPath(folder)
  const giveUpAt = Date.now() + LONGEST_WAIT
  let lock: number | undefined
  for (;;) {
    // Tried first, since a running program answers faster than the library for the lock loads.
    const answer = await handOver(path, launch)
    if (answer === 'accepted') return 'handed over'
    if (answer === 'nobody') {
      lock ??= openSync(join(folder, 'instance.lock'), 'a')
      if (lockFile(lock)) {
        // A socket that a crash left behind.
        rmSync(path, { force: true })
        await listen(path, onArguments)
        return 'first'
      }
    }
    if (Date.now() > giveUpAt) throw new Error('Another Yorv works on this data folder and does not answer')
    await delay(20)
  }
}

/** Socket addresses are short. Behind a descriptor of its folder, any path is. */
function socketPath(folder: string): string {
  const path = join(folder, 'instance.sock')
  if (Buffer.byteLength(path) <= LONGEST_SOCKET_PATH) return path
  return `/proc/self/fd/${openSync(folder, 'r')}/instance.sock`
}

function handOver(path: string, launch: LaunchArguments): Promise<'accepted' | 'refused' | 'nobody'> {
  return new Promise((resolve) => {
    let connected = false
    const socket = connect(path, () => {
      connected = true
      socket.write(`${JSON.stringify(launch)}\n`)
    })
    // The other one may be busy; when it ends instead, the connection closes.
    socket.setTimeout(LONGEST_WAIT, () => socket.destroy())
    readLine(socket, (line) => {
      resolve(line === ACCEPTED ? 'accepted' : 'refused')
      socket.destroy()
    })
    socket.on('error', () => {})
    socket.on('close', () => resolve(connected ? 'refused' : 'nobody'))
  })
}

function listen(path: string, onArguments: (launch: LaunchArguments) => boolean | void): Promise<void> {
  const server = createServer((socket) => {
    socket.on('error', () => {})
    readLine(socket, (line) => {
      const launch = parseLaunch(line)
      if (launch && onArguments(launch) !== false) socket.end(`${ACCEPTED}\n`)
      else socket.destroy()
    })
  })
  server.unref()
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(path, resolve)
  })
}

function readLine(socket: Socket, onLine: (line: string) => void): void {
  let text = ''
  socket.setEncoding('utf8')
  socket.on('data', (part: string) => {
    const done = text.includes('\n')
    text += part
    if (!done && text.includes('\n')) onLine(text.slice(0, text.indexOf('\n')))
  })
}

function parseLaunch(line: string): LaunchArguments | null {
  try {
    const { cwd, argv } = JSON.parse(line)
    if (typeof cwd !== 'string' || !Array.isArray(argv) || !argv.every((item) => typeof item === 'string')) return null
    return { cwd, argv }
  } catch {
    return null
  }
}
