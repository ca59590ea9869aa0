import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createSystem } from './index.ts'

const icon = join(import.meta.dirname, '../../../assets/icons/tray.png')
let greet: (socket: Socket) => void

/**
 * A bus that accepts every connection and then does what the test says. The bus of another user closes such a
 * connection.
 */
beforeEach(async () => {
  const sockets = new Set<Socket>()
  const server = createServer((socket) => {
    sockets.add(socket)
    socket.on('error', () => {})
    socket.on('data', (data) => {
      const text = data.toString('latin1')
      if (text.includes('AUTH')) socket.write('OK 1234deadbeef\r\n')
      if (text.includes('NEGOTIATE_UNIX_FD')) socket.write('ERROR\r\n')
      if (text.includes('BEGIN')) greet(socket)
    })
  })
  const path = join(tempFolder(), 'bus')
  await new Promise<void>((resolve) => server.listen(path, resolve))
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${path}`)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    for (const socket of sockets) socket.destroy()
    server.close()
  })
})

const trayOf = (system: ReturnType<typeof createSystem>) =>
  system.createTray({ icon, tooltip: 'Yorv', menu: [], click() {} })

test('a bus that closes the connection at once is one that is not there', async () => {
  greet = (socket) => socket.end()
  const log: string[] = []
  const system = createSystem({ log: (line) => log.push(line) })
  expect(await trayOf(system)).toBeNull()
  expect(log).toContainEqual(expect.stringMatching('No tray'))
  await system.close()
})

test('the program can end while a bus is silent', async () => {
  const greeted = new Promise<void>((resolve) => {
    greet = () => resolve()
  })
  const system = createSystem({ log: () => {} })
  void trayOf(system)
  await greeted
  await system.close()
})
