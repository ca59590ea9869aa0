// What the benches with real windows share. YORV_BENCH_FOLDER names a folder that keeps the indexed vault for the next run.
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import Database from 'better-sqlite3'
import { chromium } from 'playwright-core'
import { makeVault } from './make-vault.js'
import { startProgram } from './program.js'

const root = fileURLToPath(new URL('../..', import.meta.url))

/** Without a display, runs the bench again on a virtual one, and never returns. */
export function needDisplay() {
  if (process.env.DISPLAY) return
  const again = spawnSync('xvfb-run', ['-a', process.execPath, ...process.argv.slice(1)], { stdio: 'inherit' })
  process.exit(again.status ?? 1)
}

export const now = () => performance.timeOrigin + performance.now()

export async function until(what, ask, within = 600_000, every = 50) {
  for (const end = now() + within; now() < end; await delay(every)) {
    const answer = await ask()
    if (answer) return answer
  }
  throw new Error(`Waited in vain for ${what}`)
}

/** Runs a command with a browser in it, returns its page once `settle` ms have passed, and ends it. */
export async function withPage({ command, args = [], environment, profile, address }, settle, work) {
  const portFile = join(profile, 'DevToolsActivePort')
  rmSync(portFile, { force: true })
  const started = now()
  const child = spawn(command, args, { stdio: 'ignore', env: { ...process.env, ...environment } })
  const ended = once(child, 'exit')
  let browser
  try {
    const port = await until(
      'the browser',
      () => existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0],
      60_000,
    )
    // Measuring would disturb the window while it fills.
    await delay(settle)
    browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    const page = await until('the window', () =>
      browser
        .contexts()
        .flatMap((context) => context.pages())
        .find((page) => page.url().startsWith(address)),
    )
    return await work(page, started)
  } finally {
    child.kill()
    await ended
    await browser?.close()
  }
}

/** The memory that the main process and all processes of the browser hold for themselves, in MB. */
export async function memoryOfAll(page) {
  const session = await page.context().browser().newBrowserCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  await session.detach()
  const status = (id, pattern) => pattern.exec(readFileSync(`/proc/${id}/status`, 'utf8'))?.[1]
  const held = (id) => Number(status(id, /^RssAnon:\s*(\d+)/m) ?? 0) / 1024
  const main = status(processInfo.find(({ type }) => type === 'browser').id, /^PPid:\s*(\d+)/m)
  return { main: held(main), browser: processInfo.reduce((sum, { id }) => sum + held(id), 0) }
}

export function benchFolder(count) {
  process.on('SIGINT', () => process.exit(1))
  if (process.env.YORV_BENCH_FOLDER) return resolve(process.env.YORV_BENCH_FOLDER, String(count))
  const folder = mkdtempSync(join(tmpdir(), 'yorv-bench-'))
  process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }))
  return folder
}

/** Starts the program as a user would, with all its data in this folder. */
export function programIn(folder) {
  const data = join(folder, 'Yorv')
  return {
    folder,
    data,
    vault: join(folder, 'vault'),
    command: join(root, 'yorv'),
    environment: { HOME: folder, XDG_CONFIG_HOME: folder, YORV_TEST_USER_DATA_PATH: data },
    profile: join(data, 'chromium'),
    address: 'http://yorv.localhost/?',
  }
}

/** Starts the program as a user would, on an indexed vault of this many notes. "Note 0" is open. */
export async function indexedProgram(count) {
  const folder = benchFolder(count)
  const program = programIn(folder)
  const { data, vault } = program
  const done = join(folder, 'indexed')
  if (existsSync(done)) return program

  mkdirSync(folder, { recursive: true })
  makeVault(vault, count)
  const first = await startProgram(folder)
  // The migration would change all notes, once in the life of an index.
  const migrated = "INSERT OR REPLACE INTO preferences VALUES ('tasksMigrationV2Done', 'true')"
  await first.request('runtime:db:run', migrated, [])
  await first.request('runtime:store-vault-path', vault)
  await first.stop()
  // This page never saved anything at the end, so the next start would treat the window as one that hung.
  rmSync(join(data, 'window-hung'), { force: true })
  const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const settings = { 'advanced.lastSeenWhatsNew': version, 'advanced.sidebarUserOpened': true }
  writeFileSync(join(data, 'settings.json'), JSON.stringify(settings))
  await withPage(program, 1000, async (page) => {
    await page.locator('[role=treeitem]', { hasText: 'Note 0' }).first().click({ timeout: 120_000 })
    await page.locator('.cm-content').waitFor({ timeout: 120_000 })
    const database = new Database(join(data, 'yorv.db'), { readonly: true })
    const indexed = database.prepare('SELECT count(*) FROM notes WHERE indexed_modified IS NOT NULL').pluck()
    // Counting takes time, too, so it happens once a second.
    await until('the index', () => delay(1000).then(() => indexed.get() >= count), 3_600_000)
    database.close()
    await delay(1000)
  })
  writeFileSync(done, '')
  return program
}
