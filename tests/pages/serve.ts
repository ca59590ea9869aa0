import { join } from 'node:path'
import react from '@vitejs/plugin-react'
import { chromium } from 'playwright-core'
import { build, preview } from 'vite'
import type { TestProject } from 'vitest/node'
import { aliases } from '../../scripts/aliases.js'
import { bundledText } from '../../scripts/bundled-text.js'
import { css } from '../../scripts/css.js'
import { findBrowser } from '../../src/desktop/windows/browser.ts'
import { tempFolder } from '../temp-folder.ts'

declare module 'vitest' {
  interface ProvidedContext {
    /** The address below which the pages for tests are served. */
    pages: string
    /** For each worker, the address at which its browser can be controlled. */
    browsers: string[]
  }
}

const root = join(import.meta.dirname, '../..')

/** On a busy machine each request costs: all but what is fetched for a formula, a drawing or a language comes in one file. */
const fewFiles = {
  name: 'all',
  test: /^(?!.*node_modules\/(@mathjax|@excalidraw|mermaid|@codemirror\/(lang|legacy)|@lezer)\b)/,
}

/**
 * Builds the pages for tests and starts the server that all page test files share, and a browser for each
 * worker: the pages of one browser have one clipboard, so two files would paste each other's texts.
 */
export default async function servePages(project: TestProject): Promise<() => Promise<void>> {
  const executablePath = findBrowser()
  if (!executablePath)
    throw new Error('Page tests need a Chromium-based browser: install one, or name it in YORV_BROWSER.')
  const outDir = tempFolder()
  const common = { root, configFile: false, logLevel: 'error' } as const
  const buildPage = (name: string) =>
    build({
      ...common,
      plugins: [react(), bundledText],
      resolve: { alias: aliases },
      css,
      publicDir: 'src/window/public',
      build: {
        target: 'chrome120',
        outDir,
        emptyOutDir: false,
        reportCompressedSize: false,
        rolldownOptions: {
          input: join(root, 'tests', name, 'index.html'),
          output: { strictExecutionOrder: true, codeSplitting: { groups: [fewFiles] } },
        },
      },
    })
  await Promise.all(['editor-bench', 'screen-bench'].map(buildPage))
  const server = await preview({ ...common, build: { outDir }, preview: { host: '127.0.0.1', port: 0 } })
  const browsers = await Promise.all(
    Array.from({ length: project.config.maxWorkers }, () =>
      chromium.launchServer({ executablePath, args: ['--no-sandbox'] }),
    ),
  )
  project.provide('pages', server.resolvedUrls!.local[0]!)
  const addresses = browsers.map((browser) => browser.wsEndpoint())
  project.provide('browsers', addresses)
  return async () => {
    await Promise.all(browsers.map((browser) => browser.close()))
    await server.close()
  }
}
