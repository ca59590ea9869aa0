import { fork, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { processFile } from '#desktop/process-file.ts'

/** A session bus with an unlocked keyring on it, apart from the user's own. The keyring ends with its bus. */
export async function startKeyring(folder: string) {
  const runtime = join(folder, 'run')
  mkdirSync(runtime, { recursive: true, mode: 0o700 })
  const env = { ...process.env, HOME: folder, XDG_RUNTIME_DIR: runtime }
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address=1'], {
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [address] = await Promise.race([
    once(bus.stdout, 'data'),
    once(bus, 'exit').then(() => Promise.reject(new Error('No session bus'))),
  ])
  const environment = { DBUS_SESSION_BUS_ADDRESS: String(address).trim() }

  const keyring = spawn('gnome-keyring-daemon', ['--unlock', '--components=secrets'], {
    env: { ...env, ...environment },
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  keyring.stdin.end('test')
  // The command ends, but the keyring goes on in the background.
  const [code] = await once(keyring, 'exit')
  if (code !== 0) throw new Error(`No keyring: exit code ${code}`)
  // Programs that start at the same moment could each store a key, and only the last could open its secrets again.
  await once(fork(processFile('keyring'), [], { env: { ...env, ...environment }, execArgv: [] }), 'exit')
  return { environment, stop: () => void bus.kill() }
}
