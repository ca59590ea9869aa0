// The dashboard and the views in a large vault: the frames while each opens, and what writing costs once all of them
// are loaded. node scripts/bench/views.js [notes]
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { framesOf } from './frames.js'
import { indexedProgram, needDisplay, until, withPage } from './windows.js'

needDisplay()

const [count = 100_000] = process.argv.slice(2).map(Number)
const longestFrame = 100
const longestDragFrame = 50
const mostWork = 1.1
/** Views by their names in the command palette. */
const VIEWS = ['Visual Maps', 'Mood History', 'Diary', 'Weekly Digest', 'Vault Insight']

const program = await indexedProgram(count)
const note = join(program.vault, 'Folder 0', 'Note 0.md')
const text = readFileSync(note)
const boardFile = join(program.vault, 'Folder 0', 'Large.brain')
let isTooSlow = false

function judge(what, value, limit, unit) {
  if (value > limit) isTooSlow = true
  console.log(`  ${what}: ${value.toFixed(unit ? 0 : 2)}${unit} (at most ${limit}${unit})`)
}

/** 500 cards in rows, every eighth a note, and an edge from most of them. */
function largeBoard() {
  const nodes = Array.from({ length: 500 }, (_, at) => ({
    id: `card-${at}`,
    x: 300 + (at % 25) * 300,
    y: 100 + Math.floor(at / 25) * 210,
    width: 260,
    height: 170,
    ...(at % 8
      ? { type: 'text', text: `Thought ${at} about the harbour and its boats` }
      : { type: 'note', ref: { vaultPath: `/Folder 0/Note ${at}.md` } }),
  }))
  const edges = Array.from({ length: 400 }, (_, at) => ({
    id: `edge-${at}`,
    from: `card-${at}`,
    to: `card-${at + 1 + (at % 30)}`,
  }))
  return JSON.stringify({ type: 'yorv-brainstorm', version: 1, nodes, edges, viewport: { x: 0, y: 0, zoom: 1 } })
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

    writeFileSync(boardFile, largeBoard())
    const boardRow = page.locator('.tree-row[data-path$="/Large.brain"]')
    await boardRow.waitFor()
    await opened('A board of 500 cards', () => boardRow.click())
    async function dragCard(number) {
      const { mouse } = page
      const { x, y } = await page.locator(`[data-brainstorm-node-id="card-${number}"]`).boundingBox()
      await mouse.move(x + 10, y + 10)
      await mouse.down()
      for (let step = 1; step <= 120; step++)
        await Promise.all([mouse.move(x + 10 + step, y + 10 + 60 * Math.sin(step / 10)), delay(16)])
      await mouse.up()
    }
    judge('Dragging one of them', (await framesOf(page, () => dragCard(26))).at(-1), longestDragFrame, ' ms')
    await page.getByRole('button', { name: 'Fit board' }).click()
    await delay(3000)
    // The tray lies over the first ones, and edges over most.
    judge('Dragging one with all in view', (await framesOf(page, () => dragCard(462))).at(-1), longestDragFrame, ' ms')

    await openNote()
    await writingWork()
    judge('Writing with all of them loaded, compared with before', (await writingWork()) / before, mostWork, '')
  })
} finally {
  writeFileSync(note, text)
  rmSync(boardFile, { force: true })
}
process.exit(isTooSlow ? 1 : 0)
