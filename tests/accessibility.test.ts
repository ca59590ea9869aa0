import { afterEach, beforeEach, expect, test } from 'vitest'
import { accessibilityFaults } from './accessibility.ts'
import { Driver } from './driver.ts'

const note = `---
tags: [boat]
---
# Plan

- [ ] Call the harbour 📅 2026-01-02
- [/] Mend the sail due:2026-01-03

> [!tip] Wind
> $v^2$

| a | b |
| - | - |
| 1 | 2 |

\`\`\`js
knots !== 0
\`\`\`

Some ==marked== words.
`

let yorv: Driver
/** The faults by the screen that has them. */
let faults: Record<string, string[]>
beforeEach(() => void (faults = {}))
afterEach(() => yorv?.close())

async function look(screen: string, within = 'body') {
  await yorv.page.locator(within).waitFor()
  const found = await accessibilityFaults(yorv.page, within)
  if (found.length) faults[screen] = found
}

const press = (name: string) => yorv.page.getByRole('button', { name, exact: true }).click()

// All screens share one start, so this takes longer than other tests.
test('everybody can use the window', { timeout: 400_000 }, async () => {
  yorv = await Driver.start({
    notes: { 'Plan.md': note, 'Boat.md': '' },
    settings: { 'appearance.theme': 'light' },
  })
  const { page } = yorv
  await yorv.openNote('Plan', 'Call the harbour')
  await page.locator('mjx-container').first().waitFor()
  await press('Open Tasks')
  await page.getByRole('tab', { name: 'This note' }).click()
  await page.getByPlaceholder('Add to Plan').waitFor()
  await look('note')

  await yorv.press('Control+p')
  await look('palette', '[role=dialog]')
  await page.getByRole('combobox', { name: 'Command palette' }).fill('no such command')
  await page.getByText('No commands found').waitFor()
  await look('palette without results', '[role=dialog]')
  await yorv.press('Escape', 'Control+Shift+F')
  await yorv.type('harbour')
  await page.locator('.sidebar-panel', { hasText: 'Plan' }).waitFor()
  await look('search', '.shell-sidebar')

  await press('Quick actions')
  await page.getByRole('menuitem', { name: 'Jot' }).click()
  await page.getByPlaceholder('Jot something down').fill('A heron came by')
  await yorv.press('Enter')
  await page.getByText('A heron came by').waitFor()
  await look('scratchpad')
  await yorv.press('Escape')

  await yorv.runCommand('Split Editor Right')
  await yorv.untilWritingIn('Call the harbour', 'secondary')
  await press('Color mode: Light')
  await look('two panes in the dark')
  await yorv.press('Control+,')
  await page.getByRole('tablist', { name: 'Categories' }).getByRole('tab', { name: 'Appearance' }).click()
  await page.getByRole('radio', { name: 'Nord' }).click()
  await look('settings', '[role=dialog]')
  await yorv.press('Escape')
  await look('another theme')
  expect(faults).toEqual({})
})
