import { afterEach, expect, test } from 'vitest'
import { accessibilityFaults } from './accessibility.ts'
import { Driver } from './driver.ts'

const FOLDER = 'Templates - Yorv'
let yorv: Driver
afterEach(() => yorv?.close())

/** Chooses a template by its name, in the screen that the keys open. */
async function choose(keys: string, name: string): Promise<void> {
  await yorv.press(keys)
  const search = yorv.page.getByRole('combobox', { name: 'Search templates' })
  await search.fill(name)
  await yorv.page.getByRole('row', { name }).waitFor()
  await search.press('Enter')
}

const insert = (name: string) => choose('Control+Alt+T', name)

async function createNote(template: string, title: string): Promise<void> {
  await choose('Control+Shift+T', template)
  await yorv.page.getByRole('textbox', { name: 'Note Title' }).fill(title)
  await yorv.press('End', 'Enter')
}

test('a note is made of each built-in template', async () => {
  yorv = await Driver.start({ notes: { 'Inbox/Old.md': 'old' } })
  await yorv.press('Control+Shift+T')
  await yorv.page.getByRole('button', { name: 'Load Defaults' }).click()
  await yorv.page.getByText('8 templates available').waitFor()
  await yorv.page.locator('[aria-label="Search templates"]:focus').waitFor()
  expect(await accessibilityFaults(yorv.page)).toEqual([])

  // A template of the user's own can't replace a built-in one.
  await yorv.page.getByRole('button', { name: 'New', exact: true }).click()
  const save = async (name: string) => {
    await yorv.page.getByRole('textbox', { name: 'Template Name' }).fill(name)
    await yorv.page.getByRole('button', { name: 'Save Template' }).click()
  }
  await save('Brainstorm')
  await yorv.page.getByRole('alert').filter({ hasText: 'already exists' }).waitFor()
  await save('Trip')
  const trip = yorv.page.getByRole('row', { name: 'Trip' })
  await trip.getByRole('button', { name: 'Edit template' }).click()
  await save('Long trip')
  // Many people double-click everything. Neither the next template nor a part of the next step is pressed.
  const slowly = { delay: 100 }
  await yorv.page.getByRole('row', { name: 'Decision Log' }).dblclick(slowly)
  await yorv.type('Oak')
  expect(await yorv.page.getByRole('textbox', { name: 'Note Title' }).inputValue()).toBe('Oak')
  await yorv.press('Escape')
  const longTrip = yorv.page.getByRole('row', { name: 'Long trip' })
  await longTrip.getByRole('button', { name: 'Delete template' }).dblclick(slowly)
  await yorv.page.getByText('8 templates available').waitFor()
  await yorv.press('Escape')

  const date = new Date().toLocaleDateString('en-CA')
  const headings: [template: string, heading: (title: string) => string][] = [
    ['Meeting Notes', (title) => title],
    ['Project Brief', (title) => title],
    ['Weekly Review', () => `Weekly Review - ${date}`],
    ['Journal Entry', (title) => `${date} - ${title}`],
    ['Reading Notes', (title) => title],
    ['Decision Log', (title) => `Decision: ${title}`],
    ['1-on-1', (title) => `1-on-1: ${title}`],
    ['Brainstorm', (title) => `Brainstorm: ${title}`],
  ]
  for (const [template, heading] of headings) {
    const title = `My ${template}`
    await createNote(template, title)
    // Fast fingers press it twice.
    await yorv.press('Enter')
    await yorv.untilWritingIn(heading(title))
    const text = await yorv.read(`Inbox/${title}.md`)
    expect([text.split('\n', 1)[0], text.includes('{{')]).toEqual([`# ${heading(title)}`, false])
  }
})

test('scripts run once they are allowed, ask the user, and leave the note alone when they fail', async () => {
  const templates = {
    Sum: '<% 1+1 %>.',
    Look: '<% await tp.file.exists("Plan.md") %> <% await tp.file.include("[[sum]]") %>',
    Quote: '"{{selection}}"',
    City: '<% await tp.system.prompt("Which city?", "Rome") %>',
    Broken: 'lost <%* throw new Error("no such city") %>',
    Endless: '<%* while (true); %>',
    Costs: '\n\n| Day | Cost |\n|---|---|\n| 1 | 9 |\n',
    Trip: 'To {{cursor}}<% tp.file.title %><%* tp.frontmatter.set("days", 3); tp.file.rename("Long trip") %>',
  }
  const files = Object.entries(templates).map(([name, text]) => [`${FOLDER}/${name}.md`, text])
  yorv = await Driver.start({ notes: { ...Object.fromEntries(files), 'Plan.md': 'plan ' } })
  const { page } = yorv
  await yorv.openNote('Plan', 'plan')
  await yorv.press('Control+End')
  await insert('Sum')
  await yorv.untilWritingIn('plan <% 1+1 %>.')
  await page.getByText('"Enable Dynamic Templates" is off').waitFor()
  // The keyboard reaches the button of a message, and finds back.
  await yorv.press('F6')
  await page.locator('.messages button:focus').getByText('Open Settings').waitFor()
  await yorv.press('F6')
  await yorv.untilWritingIn('plan <% 1+1 %>.')

  await yorv.runCommand('Open Settings')
  const settings = page.getByRole('dialog', { name: 'Settings' })
  // The window's own buttons work beside a dialog, and leave it open.
  await page.getByRole('button', { name: 'Maximize' }).click()
  await settings.getByRole('textbox', { name: 'Search' }).fill('Dynamic')
  await settings.getByRole('switch', { name: 'Enable Dynamic Templates' }).click()
  await page.getByRole('button', { name: 'Enable', exact: true }).click()
  await yorv.press('Escape')
  await yorv.untilWritingIn('plan')
  // What stands in the note is never run.
  await yorv.press('Shift+Home')
  await insert('Quote')
  await yorv.untilWritingIn('"plan <% 1+1 %>."')
  await insert('Sum')
  await yorv.untilWritingIn('."2.')

  await insert('City')
  await page.getByRole('dialog', { name: 'Which city?' }).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await yorv.press('End')
  await yorv.type(' and Paris')
  await yorv.press('Enter')
  await yorv.untilWritingIn('2.Rome and Paris')
  await yorv.type('!')
  await yorv.untilSaved('Plan.md', '"plan <% 1+1 %>."2.Rome and Paris!')

  await insert('Broken')
  await page.getByRole('alert').filter({ hasText: 'no such city' }).waitFor()
  await yorv.press('Escape')
  await page.clock.install()
  await insert('City')
  await page.getByRole('dialog', { name: 'Which city?' }).waitFor()
  // Users may take their time to answer.
  await page.clock.fastForward(60_000)
  await yorv.press('Enter')
  const written = '"plan <% 1+1 %>."2.Rome and Paris!Rome'
  await yorv.untilSaved('Plan.md', written)
  await insert('Endless')
  await page.getByRole('button', { name: 'Endless', disabled: true }).waitFor()
  await page.clock.fastForward(30_000)
  await page.getByRole('alert').filter({ hasText: 'idle 30000ms' }).waitFor()
  await yorv.press('Escape')
  await yorv.untilWritingIn('and Paris!Rome')
  expect(await yorv.read('Plan.md')).toBe(written)

  await createNote('Trip', 'Trip')
  await yorv.untilWritingIn('To Trip')
  expect(await yorv.read('Long trip.md')).toBe('---\ndays: 3\n---\nTo Trip')
  await yorv.type('my ')
  await insert('Look')
  await yorv.untilWritingIn('true 2.')
  await yorv.press('Control+z')

  // Words below a new table are no row of it.
  await yorv.press('Control+End')
  await insert('Costs')
  await page.getByRole('cell', { name: '9' }).waitFor()
  await yorv.type('Paid')
  await yorv.untilSaved('Long trip.md', '---\ndays: 3\n---\nTo my Trip\n\n| Day | Cost |\n|---|---|\n| 1 | 9 |\n\nPaid')
})

test("a folder's template stands above what is typed at once, and has the note's first name", async () => {
  yorv = await Driver.start({
    notes: { 'Old.md': 'old', 'T/Lesson.md': '# {{title}}\n' },
    settings: { 'files.folderTemplates': JSON.stringify([{ folder: '.', template: 'T/Lesson.md' }]) },
  })
  for (const name of ['Optics', 'Waves']) {
    await yorv.press('Control+n')
    await yorv.type(name)
    await yorv.press('Enter')
    await yorv.type('Light bends')
    await yorv.untilSaved(`${name}.md`, `# ${name}\nLight bends`)
  }
})
