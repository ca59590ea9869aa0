import { spawn } from 'node:child_process'
import { lstatSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { findBrowser } from './browser.ts'
import { createWindows, type Windows } from './windows.ts'
import { openXDisplay } from './x-display.ts'

const server = createServer((_request, response) => {
  response.writeHead(200, { 'Content-Type': 'text/html' }).end('<!doctype html><title>Page</title>text')
})
let windows: Windows | undefined
afterEach(async () => {
  await windows?.close()
  server.close()
  vi.restoreAllMocks()
})

test('a window opens although a browser was left over, and although the new one fails at first', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const folder = tempFolder()
  const profile = join(folder, 'profile')
  const browser = findBrowser()!
  // A browser with a pipe would notice the crash and end. This one has no pipe, so it goes on like a browser that
  // hangs.
  const left = spawn(
    browser,
    ['--no-sandbox', '--no-first-run', `--user-data-dir=${profile}`, '--started-by=1-0', 'about:blank'],
    { detached: true, stdio: 'ignore' },
  )
  const isEnded = new Promise<void>((resolve) => left.once('exit', () => resolve()))
  const isThere = () => lstatSync(join(profile, 'SingletonSocket'), { throwIfNoEntry: false }) !== undefined
  await expect.poll(isThere, { timeout: 20_000 }).toBe(true)

  const failsOnce = join(folder, 'fails-once')
  writeFileSync(
    failsOnce,
    `#!/bin/sh\n[ -e '${folder}/tried' ] || { : >'${folder}/tried'; exit 0; }\nexec '${browser}' "$@"`,
    {
      mode: 0o755,
    },
  )
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const display = await openXDisplay()
  windows = createWindows({
    display: Promise.resolve(display),
    executable: failsOnce,
    profile,
    port: (server.address() as AddressInfo).port,
    entry: ({ id, path }) => `${path}?window=${id}`,
    openAddress() {},
    log: console.warn,
  })
  const window = windows.open({ path: '/', width: 500, height: 400 })
  await new Promise<void>((resolve) => window.on('ready-to-show', resolve))
  expect(await window.evaluate('document.title')).toBe('Page')
  await isEnded
  display.close()
})
