import { expect, test } from 'vitest'
import type { BrainstormBoard } from '#shared/brainstorm/index.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()
const card = (id: string, x: number, y: number) => ({ id, type: 'text', text: id, x, y, width: 200, height: 100 })
const board = {
  type: 'yorv-brainstorm',
  version: 1,
  nodes: [card('a', 300, 150), card('b', 800, 150), card('c', 800, 500)],
  edges: [{ id: 'ab', from: 'a', to: 'b' }],
  viewport: { x: 0, y: 0, zoom: 1 },
}

test('an edge is named, moved to another card and removed, and a click on its end leaves it there', async () => {
  const { page } = bench
  await page.setViewportSize({ width: 1280, height: 800 })
  const { files } = await bench.show('features/brainstorm/editor/brainstorm-board-editor.tsx', {
    fillsWindow: true,
    props: { path: '/vault/Mind.brain', paneId: 'primary', isFocused: true, showPanels: true },
    notes: { 'Mind.brain': JSON.stringify(board) },
    answers: { findUnsavedText: async () => null, forgetUnsavedText: async () => {} },
  })
  await page.getByRole('toolbar', { name: 'Board' }).waitFor()
  const { mouse, keyboard } = page
  const edges = () => (JSON.parse(files.get('/vault/Mind.brain')!) as BrainstormBoard).edges

  // Beside the line, but near enough; the first click puts a button there.
  await mouse.dblclick(650, 206)
  await page.getByRole('textbox', { name: 'Name this relationship' }).fill('leads to')
  await keyboard.press('Enter')
  await expect.poll(edges).toEqual([{ id: 'ab', from: 'a', to: 'b', label: 'leads to' }])

  const dragEnd = async (x: number, y: number) => {
    await mouse.move(800, 200)
    await mouse.down()
    await mouse.move(x, y, { steps: 3 })
    await mouse.up()
  }
  await dragEnd(802, 202)
  await dragEnd(890, 510)
  await expect.poll(edges).toEqual([{ id: 'ab', from: 'a', to: 'c', toAnchor: 'top', label: 'leads to' }])

  await page
    .locator('g', { has: page.locator('title', { hasText: 'Delete connection' }) })
    .last()
    .click()
  await expect.poll(edges).toEqual([])
})
