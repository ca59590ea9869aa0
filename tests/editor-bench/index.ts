import { fileURLToPath } from 'node:url'
import type { EditorView } from '@codemirror/view'
import { chromium, type Page } from 'playwright-core'
import { createServer } from 'vite'

/** A module below src/window/editor, the name of an export, and the arguments of a function or the value for a facet. */
export type Part = [path: string, name: string, ...options: unknown[]]

/** An editor in a real page: for everything that depends on layout, focus, selection or the pointer. */
export interface EditorBench {
  page: Page
  /** Puts a new editor in place of the last one, focused if "|" in the text tells where the cursor stands. */
  open(text: string, parts: Part[]): Promise<void>
  /** The text, with "|" at the cursor or "<" and ">" around the selection. */
  text(): Promise<string>
  /** The outer HTML of the editor's elements that match, without what tells nothing. */
  html(selector: string): Promise<string[]>
  /** Runs in the page, so it can use nothing but its arguments. */
  run<Result, Given = undefined>(
    work: (view: EditorView, given: Given) => Result,
    given?: Given,
  ): Promise<Awaited<Result>>
  /** What the editor asked of the main process, as [name, ...arguments]. */
  calls(): Promise<unknown[][]>
  close(): Promise<void>
}

/** One for a test file: start it in `beforeAll` and close it in `afterAll`. */
export async function startEditorBench(browserOptions: string[] = []): Promise<EditorBench> {
  const server = await createServer({
    configFile: fileURLToPath(new URL('../../vite.config.ts', import.meta.url)),
    logLevel: 'error',
    resolve: { conditions: ['module', 'browser', 'production'] },
    server: { port: 0, host: '127.0.0.1', hmr: false, watch: null, ws: false },
    // The editor's packages are modules already: nothing has to be bundled first.
    optimizeDeps: { noDiscovery: true, include: [] },
  })
  await server.listen()
  const address = server.httpServer?.address()
  const port = typeof address === 'object' && address ? address.port : 0
  const args = ['--no-sandbox', ...browserOptions]
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args })
  const page = await browser.newPage({ viewport: { width: 900, height: 700 } })
  const errors: Error[] = []
  page.on('pageerror', (error) => errors.push(error))
  await page.goto(`http://127.0.0.1:${port}/tests/editor-bench/index.html`)
  await page.waitForFunction(() => 'bench' in window)
  // What nearly every test needs is fetched now, so that none of them waits for it.
  await page.evaluate(() => window.bench.load('extensions/live-preview-extensions.ts'))

  return {
    page,
    async open(text, parts) {
      const cursor = text.indexOf('|')
      const doc = cursor < 0 ? text : text.slice(0, cursor) + text.slice(cursor + 1)
      await page.evaluate(
        async ({ doc, parts, cursor }) => {
          await window.bench.open(doc, parts, Math.max(cursor, 0))
          if (cursor < 0) return
          window.bench.view.focus()
          // The editor tells its extensions a little later.
          await new Promise((resolve) => setTimeout(resolve, 30))
        },
        { doc, parts, cursor },
      )
    },
    text: () =>
      page.evaluate(() => {
        const { state } = window.bench.view
        const { from, to, empty } = state.selection.main
        const [before, inside, after] = [state.sliceDoc(0, from), state.sliceDoc(from, to), state.sliceDoc(to)]
        return empty ? `${before}|${after}` : `${before}<${inside}>${after}`
      }),
    html: (selector) =>
      page.evaluate(
        (selector) =>
          [...window.bench.view.dom.querySelectorAll(selector)].map((element) =>
            element.outerHTML.replace(
              / (?:contenteditable="false"|dir="auto")|<img class="cm-widgetBuffer"[^>]*>/g,
              '',
            ),
          ),
        selector,
      ),
    run: (work, given) => page.evaluate(`(${work})(window.bench.view, ${JSON.stringify(given)})`),
    calls: () => page.evaluate(() => window.bench.calls),
    async close() {
      await browser.close()
      await server.close()
      if (errors.length) throw new AggregateError(errors, errors.map((error) => error.stack).join('\n'))
    },
  }
}
