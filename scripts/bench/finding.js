// Finding notes by name in a large vault, beside a plain pass over all names in the same run.
// node scripts/bench/finding.js [notes]
import { readdirSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import Fuse from 'fuse.js'
import { framesOf } from './frames.js'
import { indexedProgram, needDisplay, until, withPage } from './windows.js'

needDisplay()

const [count = 100_000] = process.argv.slice(2).map(Number)
const ROUNDS = 7
const longestFrame = 50
let isTooSlow = false

const median = (times) => times.toSorted((one, other) => one - other)[Math.floor(times.length / 2)]

async function timed(work) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

function report(what, own, plain, most) {
  if (own / plain > most) isTooSlow = true
  console.log(
    `  ${what}: ${own.toFixed(0)} ms, plain ${plain.toFixed(0)} ms: ${(own / plain).toFixed(2)} times (at most ${most})`,
  )
}

/** Milliseconds from the next input in a field until an element holds a text, by the page's own clock. */
const answerTo = (page, selector, text) =>
  page.evaluateHandle(
    ([selector, text]) => ({
      time: new Promise((resolve) => {
        function start() {
          const started = performance.now()
          const observer = new MutationObserver(() => {
            if (!document.querySelector(selector)?.textContent.includes(text)) return
            observer.disconnect()
            resolve(performance.now() - started)
          })
          observer.observe(document.body, { childList: true, subtree: true, characterData: true })
        }
        addEventListener('input', start, { once: true, capture: true })
      }),
    }),
    [selector, text],
  )

async function timeOf(page, key, selector, text) {
  const answer = await answerTo(page, selector, text)
  await page.keyboard.press(key)
  return answer.evaluate(({ time }) => time)
}

async function searchNames(page, names) {
  const words = `note ${count - 1}`
  const own = []
  await page.keyboard.press('Control+o')
  await page.keyboard.type(words.slice(0, -1), { delay: 90 })
  const frames = await framesOf(page, async () => {
    for (let round = 0; round < ROUNDS; round++) {
      await delay(500)
      own.push(await timeOf(page, words.at(-1), '#search-results [role=option]', `Note ${count - 1}`))
      await page.keyboard.press('Backspace')
    }
  })
  await page.keyboard.press('Escape')
  const plain = []
  for (let round = 0; round < ROUNDS; round++) plain.push(await timed(() => new Fuse(names).search(words)))
  report('the dialog, from a key to the names', median(own), median(plain), 1.2)
  if (frames.at(-1) > longestFrame) isTooSlow = true
  console.log(`  the longest frame meanwhile: ${frames.at(-1).toFixed(0)} ms (at most ${longestFrame} ms)`)
}

const program = await indexedProgram(count)
const names = readdirSync(program.vault, { recursive: true })
  .filter((name) => name.endsWith('.md'))
  .map((name) => name.slice(name.lastIndexOf('/') + 1, -3))
console.log(`${count.toLocaleString('en')} notes`)
await withPage(program, 1000, async (page) => {
  await page.locator('[role=tree]').waitFor({ timeout: 120_000 })
  await until('the end of the start', async () => (await framesOf(page, () => delay(4000))).at(-1) < 200, 240_000)
  await searchNames(page, names)
})
process.exit(isTooSlow ? 1 : 0)
