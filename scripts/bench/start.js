// From the command to the first useful frames on an indexed vault, beside a bare app window of the same browser in the
// same run. node scripts/bench/start.js [notes] [rounds]
import { once } from 'node:events'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { indexedProgram, needDisplay, withPage } from './windows.js'

needDisplay()

const [count = 10_000, rounds = 7] = process.argv.slice(2).map(Number)
const program = await indexedProgram(count)
const median = (times) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]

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

const firstPaint = (page) =>
  page.evaluate(() => performance.timeOrigin + performance.getEntriesByName('first-contentful-paint')[0].startTime)

/** The longest time for which the window, once it was there, has answered nobody. */
const longestPause = (page) =>
  page.evaluate(() => {
    const shown = performance.getEntriesByName('first-contentful-paint')[0].startTime
    const frames = performance.getEntriesByType('long-animation-frame').filter(({ startTime }) => startTime > shown)
    return Math.max(0, ...frames.map(({ duration }) => duration))
  })

async function bareWindow() {
  const server = createServer((_request, response) =>
    response.setHeader('Content-Type', 'text/html').end('<!doctype html><title>Bare</title><p>Text'),
  )
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${server.address().port}/`
  const profile = join(program.folder, 'bare')
  const args = [`--user-data-dir=${profile}`, '--remote-debugging-port=0', '--no-first-run', `--app=${address}`]
  if (process.getuid() === 0) args.push('--no-sandbox', '--test-type')
  try {
    const bare = { command: 'chromium', args, environment: { HOME: program.folder }, profile, address }
    return await withPage(bare, 1000, async (page, started) => (await painted(page, 'p')) - started)
  } finally {
    server.closeAllConnections()
    server.close()
  }
}

const times = { first: [], workspace: [], note: [], pause: [], bare: [] }
for (let round = -1; round < rounds; round++) {
  // Waits until the list of notes has arrived, too.
  const own = await withPage(program, 3000 + count / 20, async (page, started) => ({
    note: (await painted(page, '.cm-content')) - started,
    workspace: (await painted(page, '#root')) - started,
    first: (await firstPaint(page)) - started,
    pause: await longestPause(page),
  }))
  const bare = await bareWindow()
  // The first round fills the caches.
  if (round < 0) continue
  for (const [name, time] of Object.entries({ ...own, bare })) times[name].push(time)
}

const bare = median(times.bare)
/** 1.5 s where a bare window takes 0.4 s; a busy machine slows down both. */
const untilUseful = 1.5 / 0.4
const roads = [
  // Node.js alone, which starts the browser, takes half as long as a bare window.
  ['first', 'the first paint with content', 2.75],
  ['workspace', 'the workspace as it was left', untilUseful],
  ['note', 'the text of the open note', untilUseful],
]
console.log(`${count.toLocaleString('en')} notes, a bare app window takes ${Math.round(bare)} ms`)
for (const [name, what, limit] of roads) {
  const own = median(times[name])
  console.log(
    `  from the command to ${what}: ${Math.round(own)} ms, ${(own / bare).toFixed(2)} times (at most ${limit})`,
  )
}
console.log(`  the longest frame while the window fills: ${Math.round(median(times.pause))} ms`)
process.exit(roads.some(([name, , limit]) => median(times[name]) / bare > limit) ? 1 : 0)
