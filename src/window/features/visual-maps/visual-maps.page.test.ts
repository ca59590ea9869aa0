import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench, type ScreenWorld } from '#tests/screen-bench/index.ts'

const bench = screenBench()

/** A hub with notes around it, and one that has no links. */
const notes = {
  'Alone.md': '',
  'Boats.md': '[[Harbour]]',
  'Ropes.md': '[[Harbour]]',
  'Sails.md': '[[Harbour]]',
  'Harbour.md': 'The harbour opens in May.',
}

async function showMaps(): Promise<{ page: Page; world: ScreenWorld }> {
  const world = await bench.show('features/visual-maps/visual-maps.fixture.tsx', { notes })
  const link = world.index
    .getDb()
    .prepare('INSERT INTO backlinks (source_path, target_path, target_name, line_number) VALUES (?, ?, ?, 1)')
  for (const name of ['Boats', 'Ropes', 'Sails']) link.run(`/vault/${name}.md`, '/vault/Harbour.md', 'Harbour')
  await bench.page.getByRole('button', { name: 'Show' }).click()
  await bench.page.getByText('5 notes · 3 links').waitFor()
  return { page: bench.page, world }
}

const canvasOf = (page: Page) => page.getByRole('img', { name: /^Graph of/ })
/** While the notes are still being arranged, they move away from where they were found. */
const untilArranging = (page: Page, isBusy: boolean) => page.locator(`canvas[aria-busy="${isBusy}"]`).waitFor()
const inspectorOf = (page: Page) => page.getByRole('complementary', { name: 'Selected note' })

/**
 * Returns the position of the most linked note, once it rests. The page itself searches for it, since each move of the
 * real pointer takes long.
 */
const placeOfHub = (page: Page) =>
  canvasOf(page).evaluate(async (canvas) => {
    const frame = () => new Promise((resolve) => requestAnimationFrame(resolve))
    const { left, top, width, height } = canvas.getBoundingClientRect()
    async function find(): Promise<{ x: number; y: number } | null> {
      for (let y = top + 10; y < top + height; y += 10)
        for (let x = left + 10; x < left + width; x += 10) {
          canvas.dispatchEvent(new PointerEvent('pointermove', { clientX: x, clientY: y, bubbles: true }))
          if (canvas.style.cursor !== 'pointer') continue
          await frame()
          await frame()
          if (canvas.parentElement!.innerText.includes('3 links')) return { x, y }
        }
      return null
    }
    for (let last = await find(); ; await frame()) {
      const next = await find()
      if (next && last?.x === next.x && last.y === next.y) return { x: next.x + 5, y: next.y + 10 }
      last = next
    }
  })

test('a note is chosen, dragged and opened, and stays where it is while Activity is shown', async () => {
  const { page } = await showMaps()
  await untilArranging(page, false)
  const hub = await placeOfHub(page)
  await page.mouse.move(hub.x, hub.y)

  // The end of a drag chooses nothing.
  await page.mouse.down()
  await page.mouse.move(hub.x + 60, hub.y + 30, { steps: 4 })
  await untilArranging(page, true)
  await page.mouse.up()
  await untilArranging(page, false)
  expect(await inspectorOf(page).count()).toBe(0)

  const moved = await placeOfHub(page)
  await page.getByRole('radio', { name: 'Activity' }).click()
  await page.getByText('Total notes').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('radio', { name: 'Graph' }).click()
  await page.mouse.click(moved.x, moved.y)
  await inspectorOf(page).getByText('The harbour opens in May.').waitFor()
  await inspectorOf(page).getByText('Connected (3)').waitFor()
  await inspectorOf(page).getByRole('button', { name: 'Show only this neighborhood' }).click()
  await page.getByText('4 notes · 3 links').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  await page.keyboard.press('Escape')
  await inspectorOf(page).waitFor({ state: 'detached' })
  await page.mouse.dblclick(moved.x, moved.y)
  await page.getByText('Open: /vault/Harbour.md').waitFor()
})

test('the display menu filters the graph and can be reset', async () => {
  const { page } = await showMaps()
  await page.getByRole('button', { name: 'Display' }).click()
  await page.keyboard.type('sai')
  await page.getByText('1 notes · 0 links').waitFor()
  await page.keyboard.type(' x')
  await page.getByText('Nothing matches').waitFor()
  await page.getByRole('button', { name: 'Clear' }).click()
  await page.getByRole('switch', { name: 'Orphans' }).click()
  await page.getByText('4 notes · 3 links').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
})

test('the chosen note stays chosen when another one is deleted', async () => {
  const { page, world } = await showMaps()
  await untilArranging(page, false)
  const hub = await placeOfHub(page)
  await page.mouse.click(hub.x, hub.y)
  await inspectorOf(page).getByText('Connected (3)').waitFor()
  world.files.delete('/vault/Alone.md')
  await page.getByRole('button', { name: 'Read again' }).click()
  // An error while the graph is drawn fails the test.
  await page.getByText('4 notes · 3 links').waitFor()
  await untilArranging(page, true)
  await untilArranging(page, false)
  await inspectorOf(page).getByText('Connected (3)').waitFor()
})
