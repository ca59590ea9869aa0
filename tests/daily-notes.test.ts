import { afterEach, expect, test } from 'vitest'
import { dateFromToday, parseLocalDate } from '../src/shared/paths/date-keys.ts'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

const today = dateFromToday(0)
const fileOf = (daysFromToday: number) => `Daily Notes - Yorv/${dateFromToday(daysFromToday)}.md`
const title = (daysFromToday: number) =>
  parseLocalDate(dateFromToday(daysFromToday)).toLocaleDateString('en-US', {
    month: 'short',
    day: 'numeric',
    year: 'numeric',
  })

test('a mood leaves the rest of the note alone, and the days can be walked through and written in', async () => {
  const front = 'version: 1.10\nid: "007"\nplace:\n  city: Ulm\n'
  yorv = await Driver.start({
    notes: {
      [fileOf(0)]: `---\n${front}---\nSailed home\n`,
      [fileOf(-1)]: 'Mended the sail\nQuay 3\n\n![[heron.svg]]\n\n3. May\n7. June\n',
      'Pictures/2026/heron.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="70" height="50" />',
      [fileOf(-4)]: `${'Rain all day. '.repeat(20)}\nBought rope\n`,
    },
  })
  const { page } = yorv
  await yorv.press('Control+d')
  await yorv.untilWritingIn('Sailed home')

  // The cursor is at the end.
  await yorv.type('/mood')
  await page.getByText('Log Mood').first().waitFor()
  await yorv.press('Enter')
  await page.getByRole('radio', { name: 'Good' }).click()
  await page.getByRole('button', { name: 'hopeful' }).click()
  let note = ''
  // The editor doesn't read the changed file before the key is pressed.
  await yorv.whileStalled(async () => {
    await page.getByRole('button', { name: 'Log Mood' }).click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    note = await yorv.read(fileOf(0))
    expect(note.startsWith(`---\n${front}mood: 4\nmood_label: good\nmood_tags: ["hopeful"]\nmood_logged: `)).toBe(true)
    expect(note.endsWith('Z"\n---\nSailed home\n')).toBe(true)
    await yorv.press('Control+z')
    await yorv.untilSaved(fileOf(0), `---\n${front}---\nSailed home\n`)
    await yorv.press('Control+Shift+Z')
  }, 'known')
  await yorv.untilSaved(fileOf(0), note)
  // The cursor has stayed where the user was writing.
  await yorv.type('Late')
  await yorv.untilSaved(fileOf(0), `${note}Late`)

  await yorv.runCommand('Mood History')
  await page.getByRole('button', { name: /^good - / }).click()
  await yorv.untilWritingIn('Sailed home')
  await yorv.runCommand('Diary')
  await page.getByRole('img', { name: 'Mood: good' }).waitFor()
  await page.getByPlaceholder('Search...').fill('rope')
  await page.getByRole('group', { name: 'Entries found' }).getByRole('button').click()
  await yorv.untilWritingIn('Bought rope')

  const next = page.getByRole('button', { name: 'Next daily note' })
  await next.click()
  await yorv.untilWritingIn('Mended the sail')
  await next.click()
  await yorv.untilWritingIn('Sailed home')
  // A press on the button for which there is no later day leaves the cursor in the text.
  await next.click({ force: true })
  expect(await page.locator('.cm-content:focus').count()).toBe(1)
  await page.getByRole('button', { name: 'Previous daily note' }).click()
  await yorv.untilWritingIn('Mended the sail')
  await page.getByRole('button', { name: `Choose daily note date: ${title(-1)}` }).click()
  await page.locator(`[data-date="${dateFromToday(-1)}"]:focus`).waitFor()
  await yorv.press('ArrowLeft', 'Enter')
  await page.getByRole('button', { name: title(-2) }).waitFor()
  await yorv.untilSaved(fileOf(-2), `# ${dateFromToday(-2)}\n\n`)

  // The open day takes what is typed at once, there and back.
  await page.getByRole('button', { name: 'Browse daily notes continuously' }).click()
  await page.locator('[data-active=true] .cm-content:focus').waitFor()
  await yorv.type('Calm, ')
  await yorv.untilSaved(fileOf(-2), `# ${dateFromToday(-2)}\n\nCalm, `)
  await page.getByRole('button', { name: 'Return to daily note' }).click()
  await yorv.type('no wind')
  await yorv.untilSaved(fileOf(-2), `# ${dateFromToday(-2)}\n\nCalm, no wind`)
  await page.getByRole('button', { name: 'Browse daily notes continuously' }).click()
  const day = (date: string) => page.locator(`[data-daily-note-scroll-day="${date}"]`)
  await day(today).getByText('Sailed home').waitFor()
  const heron = day(dateFromToday(-1)).getByAltText('heron.svg')
  expect(await day(dateFromToday(-1)).innerText()).toContain('Mended the sail\nQuay 3')
  await expect.poll(() => heron.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(70)
  expect(await day(dateFromToday(-1)).getByText('June').getAttribute('value')).toBe('7')
  await day(today).hover()
  await day(today).getByRole('button', { name: 'Edit this day' }).click()
  await yorv.type(' and slept')
  await yorv.until('the typed text', async () => (await yorv.read(fileOf(0))).endsWith('Sailed home\nLate and slept'))
})
