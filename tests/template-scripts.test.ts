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

test('scripts know the note, ask for changes, and hear of nobody who would answer', async () => {
  const template = [
    '<% tp.file.title %> <% tp.file.folder() %> <% tp.file.folder(true) %> <% tp.file.path(true) %> <% tp.file.tags %>',
    '<%* tp.frontmatter.set("x", 1); tp.frontmatter.y = 2; tp.file.rename("New") %>',
    '<% tp.frontmatter.tags %> <% tp.frontmatter.x %> <% tp.frontmatter.y %> <% Object.keys(tp.frontmatter) %>',
    '<% tp.date.now("dddd", "P1D", "05.01.2026", "DD.MM.YYYY") %> <% tp.date.weekday("D", 1, "2026-01-07") %>',
    '<% await tp.system.prompt("Name") %><% await tp.file.exists("Plan") %>',
  ]
  expect(await run(template.join('|'))).toMatchObject({
    output: 'Plan Projects /v/Projects Projects/Plan.markdown a,b||a,b 1  tags,x|Tuesday 5|false',
    frontmatter: [{ op: 'set', key: 'x', value: 1 }],
    fileOps: [{ op: 'rename', target: 'New' }],
    logs: [],
  })
})

test.each([
  ['a<%* throw new Error("no") %>', 'runtime error: no'],
  ['<% await tp.system.prompt("Name", "", true) %>', 'runtime error: Templater: prompt cancelled'],
  ['<%* postMessage({ type: "side_effect", op: "rename", payload: {} }) %>', 'runtime error: A script sent'],
  ['<%* postMessage({ type: "host_request", id: 1, op: "constructor" }) %>', 'runtime error: A script sent'],
  ['<%* while (true) tp.file.rename("x") %>', 'runtime error: The template asks for too much'],
  ['<%* while (true) { %><% "text".repeat(9999) %><%* } %>', 'runtime error: The template writes too much'],
  ['<% await tp.file.include("Loop") %>', 'include depth limit (5) exceeded'],
])('%s: %s', async (template, line) => {
  const { logs } = await run(template, { 'Loop.md': '<% await tp.file.include("Loop") %>' })
  expect(logs).toEqual([expect.stringContaining(`[templater] ${line}`)])
})

test('a script that never ends is ended', async () => {
  await yorv.page.clock.install()
  const running = run('<%* while (true); %>')
  await yorv.page.clock.fastForward(30_000)
  expect((await running).logs).toEqual(['[templater] idle 30000ms - terminated'])
})
