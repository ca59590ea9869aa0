// Ticking tasks in a large vault and in a small one: until the file and the row show it, and the frames meanwhile.
// node scripts/bench/ticking.js [notes]
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { framesOf } from './frames.js'
import { indexedProgram, needDisplay, now, until, withPage } from './windows.js'

needDisplay()

const [count = 100_000] = process.argv.slice(2).map(Number)
const SMALL = 100
const ROUNDS = 9
const most = { times: 1.5, frame: 50 }

const median = (times) => times.toSorted((one, other) => one - other)[times.length >> 1]

/** The box of a task's row, by the words of the task. */
const boxes = {
  'in the Tasks panel': (words) => `.right-bar [data-task-id]:has-text("${words}") [role=checkbox]`,
  'in the note': (words) => `.cm-line:has-text("${words}") [role=checkbox]`,
}
const tasks = Object.keys(boxes).map((place) => Array.from({ length: ROUNDS }, (_, at) => `Task ${at} ${place}`))

async function tickTasks(notes) {
  const program = await indexedProgram(notes)
  const note = join(program.vault, 'Folder 0', 'Note 0.md')
  const text = readFileSync(note)
  writeFileSync(
    note,
    tasks
      .flat()
      .map((words) => `- [ ] ${words}\n`)
      .join(''),
  )
  const isDone = (words) => readFileSync(note, 'utf8').includes(`- [x] ${words}`)
  try {
    return await withPage(program, 3000 + notes / 20, async (page) => {
      // A kept folder has the view of the last run.
      await page.locator('.tree-row[data-path$="/Note 0.md"]').click()
      await page.locator('.cm-content').waitFor()
      await page.getByRole('button', { name: 'Open Tasks' }).click()
      const panel = page.locator('.right-bar')
      await panel.getByRole('tab', { name: 'This note' }).click()
      await panel.locator('[data-task-id]').last().waitFor()
      await until('the end of the start', async () => (await framesOf(page, () => delay(4000))).at(-1) < 4 * most.frame)

      const found = {}
      for (const [at, [place, boxOf]] of Object.entries(boxes).entries()) {
        const times = []
        const frames = await framesOf(page, async () => {
          for (const words of tasks[at]) {
            const started = now()
            await page.locator(boxOf(words)).click()
            await until('the file', () => isDone(words), 20_000, 5)
            // Finished tasks leave the panel once the pointer has left it.
            await page.mouse.move(0, 0)
            await panel.locator('[data-task-id]', { hasText: words }).waitFor({ state: 'hidden' })
            times.push(now() - started)
            await delay(500)
          }
        })
        found[place] = { time: median(times), frame: frames.at(-1) }
      }
      return found
    })
  } finally {
    writeFileSync(note, text)
  }
}

const small = await tickTasks(SMALL)
const large = await tickTasks(count)
let isTooSlow = false
console.log(`Ticking a task, ${count.toLocaleString('en')} notes`)
for (const [place, { time, frame }] of Object.entries(large)) {
  const times = time / small[place].time
  if (times > most.times || frame > most.frame) isTooSlow = true
  console.log(
    `  ${place}: ${time.toFixed(0)} ms, ${SMALL} notes ${small[place].time.toFixed(0)} ms: ${times.toFixed(2)} times (at most ${most.times}); the longest frame ${frame.toFixed(0)} ms (at most ${most.frame})`,
  )
}
process.exit(isTooSlow ? 1 : 0)
