// From the global shortcut to a capture field that takes keys, in a large vault and in a small one. node scripts/bench/capture.js [notes]
import { indexedProgram, needDisplay, now, until, withPage } from './windows.js'

needDisplay()

const [count = 100_000] = process.argv.slice(2).map(Number)
const SMALL = 100
const ROUNDS = 15
const limit = 1.2

const median = (times) => times.toSorted((one, other) => one - other)[times.length >> 1]

/** The first showing loads the page; all others should find it ready. */
const showings = async (notes) =>
  withPage(await indexedProgram(notes), 3000 + notes / 20, async (page) => {
    const times = []
    for (let round = -1; round < ROUNDS; round++) {
      const started = now()
      await page.evaluate(() => window.appBridge.showQuickCapture())
      const capture = await until('the window', () =>
        page
          .context()
          .pages()
          .find((other) => other.url().includes('mode=quick-capture')),
      )
      const field = await capture.waitForSelector('.cm-content:focus')
      await capture.keyboard.press('x')
      await capture.waitForFunction(() => document.querySelector('.cm-content').textContent === 'x')
      if (round >= 0) times.push(now() - started)
      // The form keeps its text for the next showing.
      await capture.keyboard.press('Backspace')
      await capture.waitForFunction(() => document.querySelector('.cm-placeholder'))
      await capture.keyboard.press('Escape')
      // The form is replaced once the window is hidden. The focus says nothing here, since a page that a test driver
      // watches always has it.
      await capture.waitForFunction((old) => !old.isConnected, field, { polling: 50 })
    }
    return median(times)
  })

const small = await showings(SMALL)
const large = await showings(count)
const times = (large / small).toFixed(2)
console.log(`From the shortcut to the first letter, ${SMALL} notes: ${Math.round(small)} ms`)
console.log(`${count.toLocaleString('en')} notes: ${Math.round(large)} ms, ${times} times (at most ${limit})`)
process.exit(large / small > limit ? 1 : 0)
