// Finding notes and changing tasks in a large vault, each beside a plain script or a small vault in the same run.
// node scripts/bench/finding.js [notes]
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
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

const notesOf = (vault) =>
  readdirSync(vault, { recursive: true })
    .filter((name) => name.endsWith('.md'))
    .map((name) => join(vault, name))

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

async function searchContents(page, paths) {
  const own = []
  const plain = []
  await page.keyboard.press('Control+Shift+f')
  for (let round = 0; round < 3; round++) {
    await page.keyboard.type('zzqxjv', { delay: 20 })
    own.push(await timeOf(page, String(round), 'body', `No results for "zzqxjv${round}"`))
    await page.keyboard.press('Control+a')
    await page.keyboard.press('Backspace')
    await delay(1000)
    plain.push(
      await timed(() => {
        for (const path of paths) if (/zzqxjv/i.test(readFileSync(path, 'utf8'))) throw new Error(path)
      }),
    )
  }
  report('the sidebar, for a word that no note holds', median(own), median(plain), 1.3)
}

/** From the click on a task's box until the note's file has changed. */
async function tickTasks(program) {
  return withPage(program, 1000, async (page) => {
    await page.locator('[role=tree]').waitFor({ timeout: 120_000 })
    await page.getByRole('button', { name: 'Open Tasks' }).click()
    await page.locator('.right-bar').getByRole('tab', { name: 'All' }).click()
    const boxes = page.locator('.right-bar').getByRole('checkbox')
    await boxes.first().waitFor({ timeout: 240_000 })
    await until('the end of the start', async () => (await framesOf(page, () => delay(4000))).at(-1) < 200, 240_000)
    const times = []
    for (let round = 0; round < ROUNDS; round++) {
      const box = await boxes.nth(round).elementHandle()
      const { x, y, width, height } = await box.boundingBox()
      const before = changedAt(program.vault)
      times.push(
        await timed(async () => {
          await page.mouse.click(x + width / 2, y + height / 2)
          while (changedAt(program.vault) === before) await delay(1)
        }),
      )
      await delay(1500)
    }
    return median(times)
  })
}

/** The tasks that the list shows first lie in the first folder. */
const changedAt = (vault) =>
  notesOf(join(vault, 'Folder 0'))
    .map((path) => readFileSync(path, 'utf8').split('- [x]').length)
    .join()

const program = await indexedProgram(count)
const small = await indexedProgram(100)
const paths = notesOf(program.vault)
const texts = new Map(
  [program, small].flatMap(({ vault }) => notesOf(join(vault, 'Folder 0'))).map((path) => [path, readFileSync(path)]),
)
try {
  console.log(`${count.toLocaleString('en')} notes`)
  await withPage(program, 1000, async (page) => {
    await page.locator('[role=tree]').waitFor({ timeout: 120_000 })
    await until('the end of the start', async () => (await framesOf(page, () => delay(4000))).at(-1) < 200, 240_000)
    await searchNames(
      page,
      paths.map((path) => path.slice(path.lastIndexOf('/') + 1, -3)),
    )
    await searchContents(page, paths)
  })
  report('ticking a task, until the file is written', await tickTasks(program), await tickTasks(small), 1.5)
} finally {
  for (const [path, text] of texts) writeFileSync(path, text)
}
process.exit(isTooSlow ? 1 : 0)
