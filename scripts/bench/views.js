// The dashboard and the views in a large vault: the frames while each opens, and what writing costs once all of them
// are loaded. node scripts/bench/views.js [notes]
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { framesOf } from './frames.js'
import { indexedProgram, needDisplay, until, withPage } from './windows.js'

needDisplay()

const [count = 100_000] = process.argv.slice(2).map(Number)
const longestFrame = 100
const mostWork = 1.1
/** Views by their names in the command palette. */
const VIEWS = ['Mood History', 'Diary']

const program = await indexedProgram(count)
const note = join(program.vault, 'Folder 0', 'Note 0.md')
const text = readFileSync(note)
let isTooSlow = false

function judge(what, value, limit, unit) {
  if (value > limit) isTooSlow = true
  console.log(`  ${what}: ${value.toFixed(unit ? 0 : 2)}${unit} (at most ${limit}${unit})`)
}

try {
  await withPage(program, 1000, async (page) => {
    const { keyboard } = page
    const metrics = await page.context().newCDPSession(page)
    await metrics.send('Performance.enable')
    // Without drawing, whose time depends on the machine's other work.
    const workSoFar = async () => {
      const found = await metrics.send('Performance.getMetrics')
      return found.metrics.find(({ name }) => name === 'ScriptDuration').value
    }
    const openNote = async () => {
      await page.locator('.tree-row[data-path$="/Note 0.md"]').click()
      await page.locator('.cm-content').waitFor()
    }
    let lines = 0
    /** The seconds that scripts run for a line with its save; the median of several. */
    async function writingWork() {
      await page.locator('.cm-content').focus()
      await keyboard.press('Control+End')
      const rounds = []
      for (let round = 0; round < 9; round++) {
        const before = await workSoFar()
        const line = `Line ${++lines} of the harbour master`
        await keyboard.type(`\n${line}`, { delay: 40 })
        await until('the save', () => readFileSync(note, 'utf8').includes(line), 20_000)
        await delay(1000)
        rounds.push((await workSoFar()) - before)
      }
      return rounds.toSorted((one, other) => one - other)[4]
    }

    await page.locator('.cm-content').waitFor()
    await page.waitForFunction(() => document.querySelector('[role=tree]').scrollHeight > 1e4)
    await until('the end of the start', async () => (await framesOf(page, () => delay(4000))).at(-1) < longestFrame)
    await writingWork()
    const before = await writingWork()

    console.log(`${count.toLocaleString('en')} notes, the longest frame while a view opens`)
    const lens = page.getByRole('tablist', { name: 'Dashboard lens' }).getByRole('tab')
    const opened = async (what, open) =>
      judge(what, (await framesOf(page, () => open().then(() => delay(3000)))).at(-1), longestFrame, ' ms')
    await opened('Dashboard', async () => {
      await keyboard.press('Control+j')
      await lens.first().waitFor()
    })
    for (const tab of (await lens.all()).slice(1)) await opened(await tab.innerText(), () => tab.click())
    for (const view of VIEWS) {
      await keyboard.press('Control+p')
      await keyboard.type(view)
      await page.locator('.command-palette .row', { hasText: view }).first().waitFor()
      await opened(view, () => keyboard.press('Enter'))
    }

    await openNote()
    await writingWork()
    judge('Writing with all of them loaded, compared with before', (await writingWork()) / before, mostWork, '')
  })
} finally {
  writeFileSync(note, text)
}
process.exit(isTooSlow ? 1 : 0)
