// Moving the graph of a large vault, beside a canvas that draws nothing but the same links; and the window's frames
// while a very large graph is read and arranged. node scripts/bench/graph.js
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { chromium } from 'playwright-core'
import { build, preview } from 'vite'
import { aliases } from '../aliases.js'
import { bundledText } from '../bundled-text.js'
import { css } from '../css.js'
import { framesOf } from './frames.js'
import { load } from './program.js'

const moved = { notes: 10_000, limit: 1.5 }
const huge = { notes: 100_000, limit: 100 }

/** Runs in the page: the median time from a move to the frame that shows it. */
async function move({ kind }) {
  const canvas = document.querySelector('#screen canvas')
  const times = []
  for (let step = 0; step < 60; step++) {
    const started = performance.now()
    const way = Math.sin(step / 10)
    if (kind === 'bare') window.graphBench.moveBare(200 * way)
    else if (kind === 'zooming')
      canvas.dispatchEvent(new WheelEvent('wheel', { deltaY: 40 * Math.cos(step / 10), clientX: 600, clientY: 400 }))
    else document.dispatchEvent(new PointerEvent('pointermove', { clientX: 600 + 200 * way, clientY: 400 }))
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
    times.push(performance.now() - started)
  }
  return times.toSorted((one, other) => one - other)[30]
}

const root = fileURLToPath(new URL('../..', import.meta.url))
const outDir = mkdtempSync(join(tmpdir(), 'yorv-bench-'))
const input = join(root, 'tests/graph-bench/index.html')
/** The program's own settings ask for all of its libraries. */
const options = {
  root,
  configFile: false,
  logLevel: 'error',
  plugins: [react(), bundledText],
  resolve: { alias: aliases },
  css,
  build: { outDir, rollupOptions: { input } },
  preview: { host: '127.0.0.1', port: 0 },
}
await build(options)
const { findBrowser } = await load('/src/desktop/windows/browser.ts')
const server = await preview(options)
// Without a frame rate, a frame comes as soon as it is ready.
const browser = await chromium.launch({
  executablePath: findBrowser(),
  args: ['--no-sandbox', '--disable-frame-rate-limit', '--disable-gpu-vsync'],
})
let isTooSlow = false
try {
  const page = await browser.newPage({ viewport: { width: 1200, height: 800 } })
  page.on('pageerror', (error) => console.error(error))
  await page.goto(`http://127.0.0.1:${server.httpServer.address().port}/tests/graph-bench/index.html`)
  await page.waitForFunction(() => 'graphBench' in window)
  const counts = page.getByText(/ notes · /)

  await page.evaluate((notes) => window.graphBench.openBare(notes), moved.notes)
  const bare = await page.evaluate(move, { kind: 'bare' })
  await page.evaluate((notes) => {
    window.graphBench.prepare(notes)
    window.graphBench.show()
  }, moved.notes)
  await counts.waitFor({ timeout: 120_000 })
  // Until the notes have spread.
  await page.waitForTimeout(3000)
  // The moves that follow are made in the page, so that none of them waits for this script.
  await page.mouse.move(600, 120)
  await page.mouse.down()
  const panning = await page.evaluate(move, { kind: 'panning' })
  await page.mouse.up()
  const zooming = await page.evaluate(move, { kind: 'zooming' })
  for (const [what, time] of Object.entries({ panning, zooming })) {
    const ratio = time / bare
    if (ratio > moved.limit) isTooSlow = true
    const found = `bare ${bare.toFixed(1)} ms, ours ${time.toFixed(1)} ms, ${ratio.toFixed(2)} times`
    console.log(`${what} ${moved.notes.toLocaleString('en')} notes: ${found} (at most ${moved.limit})`)
  }

  await page.evaluate((notes) => window.graphBench.prepare(notes), huge.notes)
  const frames = await framesOf(page, async () => {
    await page.evaluate(() => window.graphBench.show())
    await counts.waitFor({ timeout: 300_000 })
    await page.waitForTimeout(10_000)
  })
  if (frames.at(-1) > huge.limit) isTooSlow = true
  console.log(
    `${huge.notes.toLocaleString('en')} notes while they are read and arranged: the longest frame takes ${frames.at(-1).toFixed(0)} ms (at most ${huge.limit})`,
  )
} finally {
  await browser.close()
  await server.close()
  rmSync(outDir, { recursive: true, force: true })
}
process.exit(isTooSlow ? 1 : 0)
