import { expect, onTestFinished, test } from 'vitest'
import { accessibilityFaults } from './accessibility.ts'
import { Driver } from './driver.ts'

const note = `---
tags: [boat]
---
# Plan

- [ ] Call the harbour 📅 2026-01-02
- [/] Mend the sail

> [!tip] Wind
> $v^2$

| a | b |
| - | - |
| 1 | 2 |
`

/** Still to be mended: take out what is, and put nothing in. */
const known = [
  'aria-required-children: div[aria-label="Open notes"]',
  'aria-required-children: .segments',
  'color-contrast: .cm-frontmatter-label',
  'label-content-name-mismatch: .to-settings',
  'svg-img-alt: svg',
]

test('everybody can use the window with a note open', async () => {
  const yorv = await Driver.start({ notes: { 'Plan.md': note, 'Boat.md': '' } })
  onTestFinished(() => yorv.close())
  await yorv.openNote('Plan', 'Call the harbour')
  await yorv.page.locator('mjx-container').first().waitFor()
  await yorv.page.getByRole('button', { name: 'Open Tasks' }).click()
  await yorv.page.getByRole('tab', { name: 'This note' }).click()
  await yorv.page.getByPlaceholder('Add to Plan').waitFor()
  const faults = await accessibilityFaults(yorv.page)
  expect(faults.filter((fault) => !known.some((start) => fault.startsWith(start)))).toEqual([])
})
