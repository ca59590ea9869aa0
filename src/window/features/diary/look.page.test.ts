import { test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()
const key = (back: number) => {
  const d = new Date()
  d.setDate(d.getDate() - back)
  return `${d.getFullYear()}-${String(d.getMonth() + 1).padStart(2, '0')}-${String(d.getDate()).padStart(2, '0')}`
}
const notes: Record<string, string> = {}
for (let back = 0; back < 60; back++) {
  if (back % 5 === 3) continue
  notes[`Daily Notes - Yorv/${key(back)}.md`] =
    `---\nmood: ${(back % 5) + 1}\nmood_label: ${['rough', 'low', 'okay', 'good', 'great'][back % 5]}\nmood_tags: ["${['busy', 'tired', 'proud'][back % 3]}", "calm"]\n---\n# ${key(back)}\n\nWalked along the harbour and talked with Ada about the boat. The engine still makes that noise, and nobody knows why it does. We will ask the yard.\n\n- [x] Call the yard\n- [ ] Buy rope\n`
}
test('look', async () => {
  const shot = (name: string) => bench.page.screenshot({ path: `/tmp/days-${name}.png` })
  for (const mode of ['light', 'dark']) {
    const settings = { 'appearance.colorMode': mode, 'appearance.theme': mode, 'appearance.mode': mode }
    await bench.show('features/diary/diary.tsx', { notes, settings })
    const { page } = bench
    await page.setViewportSize({ width: 1000, height: 760 })
    await page.evaluate((m) => document.documentElement.classList.toggle('theme-light', m === 'light'), mode)
    await page.getByText('Total entries').waitFor()
    await page.getByText('Walked along').first().waitFor()
    await page.waitForTimeout(400)
    await shot(`diary-${mode}`)
    console.log(JSON.stringify(await accessibilityFaults(page)))
    await page.getByRole('button', { name: 'Calendar view' }).click()
    await page.getByRole('button', { name: /Saturday/ }).click()
    await page.waitForTimeout(400)
    await shot(`diary-cal-${mode}`)
    console.log(JSON.stringify(await accessibilityFaults(page)))
    await page.getByPlaceholder('Search...').fill('december 1')
    await page.waitForTimeout(400)
    await shot(`diary-search-${mode}`)
    console.log(JSON.stringify(await accessibilityFaults(page)))
    await bench.show('features/moods/mood-history.tsx', { notes, settings })
    await page.evaluate((m) => document.documentElement.classList.toggle('theme-light', m === 'light'), mode)
    await page.getByText('Recent Entries').waitFor()
    await page.waitForTimeout(400)
    await shot(`moods-${mode}`)
    console.log(JSON.stringify(await accessibilityFaults(page)))
    await bench.show('features/moods/mood-picker.tsx', { notes, settings })
    await page.evaluate((m) => document.documentElement.classList.toggle('theme-light', m === 'light'), mode)
    await page.getByRole('radio', { name: 'Good' }).click()
    await page.getByRole('button', { name: 'hopeful' }).click()
    await page.waitForTimeout(400)
    await shot(`picker-${mode}`)
    console.log(JSON.stringify(await accessibilityFaults(page)))
  }
}, 120000)
