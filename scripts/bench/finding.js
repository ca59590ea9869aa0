// Finding notes by their names and lines in a large vault, beside a plain pass over all of them in the same run.
// node scripts/bench/finding.js [notes]
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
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

function judgeFrames(frames) {
  if (frames.at(-1) > longestFrame) isTooSlow = true
  console.log(`  the longest frame meanwhile: ${frames.at(-1).toFixed(0)} ms (at most ${longestFrame} ms)`)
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
  judgeFrames(frames)
}

/** Each note is linked from a few others, so all must be read to find its lines. */
async function searchLines(page, paths) {
  const own = []
  const plain = []
  await page.keyboard.press('Control+Shift+F')
  const frames = await framesOf(page, async () => {
    for (let round = 0; round < ROUNDS; round++) {
      const words = `[[Note ${Math.floor(count / 2) + round}]]`
      await page.keyboard.type(words.slice(0, -1), { delay: 20 })
      own.push(await timeOf(page, ']', '[aria-label="Matches search results"] mark', words))
      await page.keyboard.press('Control+a')
      await page.keyboard.press('Backspace')
      await delay(500)
    }
  })
  for (let round = 0; round < 3; round++) {
    const pattern = new RegExp(`\\[\\[note ${Math.floor(count / 2) + round}\\]\\]`, 'i')
    const matches = () =>
      paths.flatMap((path) =>
        readFileSync(path, 'utf8')
          .split('\n')
          .filter((line) => pattern.test(line)),
      )
    plain.push(await timed(matches))
  }
  report('the sidebar, from a key to the lines', median(own), median(plain), 1.3)
  judgeFrames(frames)
}

const program = await indexedProgram(count)
const paths = readdirSync(program.vault, { recursive: true }).filter((path) => path.endsWith('.md'))
console.log(`${count.toLocaleString('en')} notes`)
await withPage(program, 1000, async (page) => {
  await page.locator('[role=tree]').waitFor({ timeout: 120_000 })
  await until('the end of the start', async () => (await framesOf(page, () => delay(4000))).at(-1) < 200, 240_000)
  await searchNames(
    page,
    paths.map((path) => path.slice(path.lastIndexOf('/') + 1, -3)),
  )
  await searchLines(
    page,
    paths.map((path) => join(program.vault, path)),
  )
})
process.exit(isTooSlow ? 1 : 0)
