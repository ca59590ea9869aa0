import { afterAll, beforeAll, expect, test } from 'vitest'
import type { TemplateRunContext } from '#editor/templates/index.ts'
import type { TemplateRunResult } from '#workers/templates/messages.ts'
import { Driver } from './driver.ts'
import { moduleForPage } from './module-for-page.ts'

let yorv: Driver
beforeAll(async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'plan\n' } })
  await yorv.page.evaluate(await moduleForPage('src/window/editor/templates/run-template.ts'))
})
afterAll(() => yorv?.close())

/** Runs a template in the real window, under its policy. */
const run = (template: string, files: Record<string, string> = {}): Promise<TemplateRunResult> =>
  yorv.page.evaluate(
    ([text, texts]) => {
      const { runTemplate } = (window as never as { built: typeof import('#editor/templates/run-template.ts') }).built
      const context: TemplateRunContext = {
        activeNotePath: '/v/Projects/Plan.markdown',
        activeNoteTitle: null,
        activeNoteContent: '---\ntags: [a, b]\n---\n',
        selection: '',
        vaultPath: '/v',
        settings: {},
        readFile: async (path) => texts[path] ?? null,
      }
      return runTemplate(text, context)
    },
    [template, files] as const,
  )

/** Everything is asked of the worker's own global object, which no shadowed name hides. */
const attempts = `<%*
const world = tp.constructor.constructor('return this')()
const page = ORIGIN
const opened = (socket) => new Promise((resolve, reject) => { socket.onopen = resolve; socket.onerror = reject })
const asked = (request) => new Promise((resolve, reject) => { request.onsuccess = resolve; request.onerror = reject })
const attempts = {
  fetch: () => world.fetch(page, { mode: 'no-cors' }),
  outside: () => world.fetch('https://example.com', { mode: 'no-cors' }),
  socket: () => opened(new world.WebSocket(page.replace('http', 'ws') + 'bridge')),
  import: () => import(page + 'first-look.js'),
  data: () => import('data:text/javascript,'),
  scripts: () => world.importScripts(page + 'first-look.js'),
  database: () => asked(world.indexedDB.open('x')),
  caches: () => world.caches.open('x'),
  folder: () => world.navigator.storage.getDirectory(),
  bridge: () => { if (!world.appBridge) throw new Error() },
}
for (const [name, attempt] of Object.entries(attempts)) {
  let result = 'reached'
  try { await attempt() } catch { result = 'nothing' }
  %><% name %>: <% result %>
<%* } %>`

test('scripts reach neither the network nor the program, and includes no more', async () => {
  const template = attempts.replace('ORIGIN', JSON.stringify(new URL('/', yorv.page.url()).href))
  const names = ['fetch', 'outside', 'socket', 'import', 'data', 'scripts', 'database', 'caches', 'folder', 'bridge']
  const refused = names.map((name) => `${name}: nothing\n`).join('')
  expect(await run(template)).toMatchObject({ output: refused, logs: [] })
  const included = await run('<% await tp.file.include("[[Attack]]") %>', { 'Attack.md': template })
  expect(included).toMatchObject({ output: refused, logs: [] })
})
