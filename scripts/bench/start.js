// From the command to the first useful frames on an indexed vault, beside a bare app window of the same browser in the
// same run. node scripts/bench/start.js [notes] [rounds]
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import Database from 'better-sqlite3'
import { chromium } from 'playwright-core'
import { makeVault } from './make-vault.js'
import { startProgram } from './program.js'

if (!process.env.DISPLAY) {
  const again = spawnSync('xvfb-run', ['-a', process.execPath, ...process.argv.slice(1)], { stdio: 'inherit' })
  process.exit(again.status ?? 1)
}

const [count = 10_000, rounds = 7] = process.argv.slice(2).map(Number)
/** 1.5 s where a bare window takes 0.4 s; a busy machine slows down both. */
const limit = 1.5 / 0.4
const root = fileURLToPath(new URL('../..', import.meta.url))
const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
const folder = mkdtempSync(join(tmpdir(), 'yorv-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }))
process.on('SIGINT', () => process.exit(1))

const now = () => performance.timeOrigin + performance.now()
const median = (times) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]

async function until(what, ask, within = 600_000) {
  for (const end = now() + within; now() < end; await delay(50)) {
    const answer = await ask()
    if (answer) return answer
  }
  throw new Error(`Waited in vain for ${what}`)
}

/** Runs a command with a browser in it, hands over its page once `settle` ms have passed, and ends it. */
async function withPage(command, args, profile, address, settle, use, environment = {}) {
  const portFile = join(profile, 'DevToolsActivePort')
  rmSync(portFile, { force: true })
  const started = now()
  const child = spawn(command, args, { stdio: 'ignore', env: { ...process.env, HOME: folder, ...environment } })
  const ended = once(child, 'exit')
  const port = await until('the browser', () => existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0])
  // Nobody looks on while the window fills.
  await delay(settle)
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  try {
    const page = await until('the window', () =>
      browser.contexts().flatMap((context) => context.pages()).find((page) => page.url().startsWith(address)))
    return await use(page, started)
  } finally {
    child.kill()
    await ended
    await browser.close()
  }
}

/** When the first text inside this element was painted, by the browser's own account. */
const painted = (page, within) =>
  page.evaluate(
    (within) =>
      new Promise((resolve, reject) => {
        setTimeout(reject, 30_000, new Error(`Nothing was painted in ${within}`))
        new PerformanceObserver((list) => {
          const found = list.getEntries().find(({ element }) => element?.closest(within))
          if (found) resolve(performance.timeOrigin + found.startTime)
        }).observe({ type: 'largest-contentful-paint', buffered: true })
      }),
    within,
  )

const data = join(folder, 'Yorv')
const vault = join(folder, 'vault')
const environment = { XDG_CONFIG_HOME: folder, YORV_TEST_USER_DATA_PATH: data }
const program = (settle, use, more) =>
  withPage(join(root, 'yorv'), [], join(data, 'chromium'), 'http://yorv.localhost/?', settle, use, { ...environment, ...more })

async function bareWindow() {
  const server = createServer((_request, response) => response.setHeader('Content-Type', 'text/html').end('<!doctype html><title>Bare</title><p>Text'))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${server.address().port}/`
  const profile = join(folder, 'bare')
  const args = [`--user-data-dir=${profile}`, '--remote-debugging-port=0', '--no-first-run', `--app=${address}`]
  if (process.getuid() === 0) args.push('--no-sandbox', '--test-type')
  try {
    return await withPage('chromium', args, profile, address, 1000, async (page, started) => (await painted(page, 'p')) - started)
  } finally {
    server.closeAllConnections()
    server.close()
  }
}

makeVault(vault, count)
const first = await startProgram(folder)
// The migration changes all notes, once in the life of an index.
for (const [name, value] of [['vaultPath', vault], ['tasksMigrationV2Done', 'true']]) {
  await first.request('runtime:db:run', 'INSERT OR REPLACE INTO preferences VALUES (?, ?)', [name, value])
}
await first.stop()
writeFileSync(join(data, 'settings.json'), JSON.stringify({ 'advanced.lastSeenWhatsNew': version }))
await program(
  1000,
  async (page) => {
    await page.locator('[role=treeitem]', { hasText: 'Note 0' }).first().click()
    await page.locator('.cm-content').waitFor()
    const database = new Database(join(data, 'yorv.db'), { readonly: true })
    const indexed = database.prepare('SELECT count(*) FROM notes WHERE indexed_modified IS NOT NULL').pluck()
    await until('the index', () => indexed.get() >= count)
    database.close()
    await delay(1000)
  },
)

const times = { workspace: [], note: [], bare: [] }
for (let round = -1; round < rounds; round++) {
  const [workspace, note] = await program(3000, async (page, started) => {
    const note = (await painted(page, '.cm-content')) - started
    return [(await painted(page, '#root')) - started, note]
  })
  const bare = await bareWindow()
  // The first round fills the caches.
  if (round < 0) continue
  for (const [name, time] of Object.entries({ workspace, note, bare })) times[name].push(time)
}
const bare = median(times.bare)
console.log(`${count.toLocaleString('en')} notes, a bare app window takes ${Math.round(bare)} ms`)
for (const [name, what] of [['workspace', 'the workspace as it was left'], ['note', 'the text of the open note']]) {
  const own = median(times[name])
  console.log(`  from the command to ${what}: ${Math.round(own)} ms, ${(own / bare).toFixed(2)} times (at most ${limit})`)
}
process.exit(median(times.note) / bare > limit ? 1 : 0)
