import { appendFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { accessibilityFaults } from './accessibility.ts'
import { localDateKey } from '../src/shared/paths/date-keys.ts'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

function boardWith(...texts: string[]): string {
  const tasks = texts.map((text, position) => ({ id: text, text, column: 0, position }))
  const data = { version: 1, name: 'Refit', columns: ['To Do', 'Doing', 'Done'], tasks }
  return `---\nkanban: true\n---\n\n\`\`\`yorv-kanban\n${JSON.stringify(data)}\n\`\`\`\n`
}

test('a new board keeps quick changes and foreign text over a restart; a damaged one is left alone', async () => {
  const broken = '# Old\n\n```yorv-kanban\n{ "version": 1,\n```\nMy notes\n'
  yorv = await Driver.start({ notes: { 'Plan.md': 'Mine', '_kanban/Old.md': broken } })
  await yorv.openNote('Plan', 'Mine')
  await yorv.press('Control+Shift+K')
  await yorv.page.getByRole('button', { name: 'Create Board' }).click()
  await yorv.type('Q3: refit')
  await yorv.press('Enter')
  const column = (index: number) => yorv.page.locator('main section').nth(index)
  const cards = (index: number) => column(index).getByRole('listitem').allTextContents()
  await column(0).getByRole('button', { name: 'Add task' }).click()
  for (const text of ['Lamps', 'Chairs', 'Shelves']) {
    await yorv.type(text)
    await yorv.press('Enter')
  }
  await yorv.press('Escape')
  await expect.poll(() => cards(0)).toEqual(['Lamps', 'Chairs', 'Shelves'])
  await appendFile(join(yorv.vault, '_kanban/Q3- refit.md'), 'Written below\n')
  // Each change starts before the previous one is written.
  await yorv.page.evaluate(() => {
    const press = (card: number, label: string) =>
      document.querySelectorAll('main li')[card]!.querySelector<HTMLElement>(`[data-tool="${label}"]`)!.click()
    press(1, 'Move right')
    press(0, 'Move right')
    press(0, 'Delete task')
  })
  await yorv.until('the cards in their note', async () => {
    const text = await yorv.read('_kanban/Q3- refit.md')
    return (
      !text.includes('Shelves') && text.match(/"column": 1/g)?.length === 2 && text.endsWith('```\nWritten below\n')
    )
  })
  await yorv.quit()
  await yorv.launch()

  await yorv.press('Control+Shift+K')
  await yorv.page.getByRole('button', { name: 'Q3: refit 2 tasks' }).click()
  await expect.poll(() => cards(1)).toEqual(['Lamps', 'Chairs'])
  await yorv.row('Old').click()
  await yorv.page.getByText('This board can’t be read').waitFor()
  expect(await yorv.read('_kanban/Old.md')).toBe(broken)
})

test('a board that is opened from the search takes the keys at its first card, and its text is never drawn', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'Mine', '_kanban/Refit.md': boardWith('Lamps') } })
  await yorv.openNote('Plan', 'Mine')
  await yorv.press('Control+o')
  await yorv.type('Refit')
  await yorv.page.getByRole('option', { name: 'Refit' }).waitFor()
  const drawn = await yorv.page.evaluateHandle(() => {
    const lines = new Set<string | null>()
    const look = () => document.querySelectorAll('.cm-line').forEach((line) => lines.add(line.textContent))
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true })
    return lines
  })
  // A slow disk answers when the page takes words already.
  await yorv.whileStalled(async () => {
    await yorv.press('Enter')
    await yorv.page.locator('.cm-content:not([aria-readonly="true"])', { hasNotText: 'Mine' }).waitFor()
  }, 'runtime:notes:read')
  await yorv.page.locator('[data-card] :focus', { hasText: 'Lamps' }).waitFor()
  // A second Enter right after the first would count as held.
  await yorv.press('Tab', 'Shift+Tab', 'Enter')
  await yorv.page.getByRole('textbox', { name: 'Task' }).waitFor()
  expect(await drawn.evaluate((lines) => [...lines].filter((line) => line?.includes('kanban')))).toEqual([])
})

test("a note's checklist is worked as three columns", async () => {
  const chairs = '16:45 - 17:15 Chairs ⏳ 2019-01-05 📅 2019-01-07'
  yorv = await Driver.start({
    notes: { 'Plan.md': `Refit\r\n* [ ] Lamps #work ⏫\r\n  1. [/] ${chairs}\r\n- [>] Old\r\n` },
  })
  const { page } = yorv
  await yorv.openNote('Plan', 'Refit')
  await page.getByRole('radio', { name: 'Kanban view' }).click()
  const card = (text: string) => page.getByRole('listitem').filter({ hasText: text })
  await card('Lamps').getByText('high', { exact: true }).waitFor()
  // The time belongs to the day for which the task is planned, not to the one on which it is due.
  expect(await card('Chairs').innerText()).toMatch(/^Chairs\n\d+d overdue · \d+d ago (16:45 - 17:15|4:45pm - 5:15pm)$/)
  await yorv.press('F6')
  await page.locator('[role="tree"]:focus').waitFor()
  await yorv.press('F6')
  await page.locator('[data-pane] :focus').waitFor()
  expect(await page.getByText('⏫').count()).toBe(0)
  await card('Lamps').getByRole('button', { name: 'Move to in progress' }).focus()
  // The second press would mark the task as done.
  await yorv.pressTwice('Enter')
  await yorv.untilSaved('Plan.md', `Refit\r\n* [/] Lamps #work ⏫\r\n  1. [/] ${chairs}\r\n- [>] Old\r\n`)
  expect(await page.getByRole('listitem').filter({ hasText: 'Old' }).count()).toBe(0)
  expect(await accessibilityFaults(page)).toEqual([])
  // Taken back before the editor has read that it was done.
  const plan = await yorv.read('Plan.md')
  await yorv.whileStalled(async () => {
    await card('Lamps').getByRole('button', { name: 'Mark complete' }).click()
    await yorv.until('the tick', async () => (await yorv.read('Plan.md')).includes('[x] Lamps'))
    await yorv.press('Control+z')
    await yorv.untilSaved('Plan.md', plan)
  }, 'known')
  await card('Lamps').getByRole('button', { name: 'Mark complete' }).waitFor()

  const [from, to] = [
    (await card('Chairs').boundingBox())!,
    (await page.getByText('To Do', { exact: true }).boundingBox())!,
  ]
  await page.mouse.move(from.x + 60, from.y + 20)
  await page.mouse.down()
  await page.mouse.move(to.x + 40, to.y + 200, { steps: 8 })
  await page.locator('[data-lane="todo"]').getByText('1', { exact: true }).waitFor()
  await page.mouse.up()
  await yorv.untilSaved('Plan.md', `Refit\r\n* [/] Lamps #work ⏫\r\n  1. [ ] ${chairs}\r\n- [>] Old\r\n`)
})

test('while notes open as boards, what is typed for one stands in its text, which then is shown', async () => {
  const daily = `Daily Notes - Yorv/${localDateKey(new Date())}.md`
  yorv = await Driver.start({
    notes: { 'Plan.md': '- [ ] Lamps', 'Log.md': '\nold\n- [ ] Ropes', [daily]: '- [ ] Oars' },
  })
  const { page } = yorv
  const card = (text: string) => page.locator('[data-card]', { hasText: text })
  const find = async (words: string) => {
    await yorv.press('Control+o')
    await yorv.type(words)
    await page.getByRole('option', { name: words }).first().waitFor()
    await yorv.press('Enter')
  }
  const openings: [open: () => Promise<unknown>, note: string, text: string][] = [
    [() => yorv.row('Log').click(), 'Log.md', 'heron\nold\n- [ ] Ropes'],
    [
      () =>
        yorv
          .row('Log')
          .click()
          .then(() => card('Ropes').waitFor()),
      'Log.md',
      'heronheron\nold\n- [ ] Ropes',
    ],
    [() => find('old'), 'Log.md', 'heronheron\nheronold\n- [ ] Ropes'],
    [() => yorv.press('Control+d'), daily, '- [ ] Oarsheron'],
    [() => yorv.press('Control+n', 'N', 'e', 'w', 'Enter'), 'New.md', 'heron'],
  ]
  await yorv.openNote('Plan', 'Lamps')
  await page.getByRole('radio', { name: 'Kanban view' }).click()
  for (const [open, note, text] of openings) {
    await yorv.row('Plan').click()
    await card('Lamps').waitFor()
    await open()
    await yorv.type('heron')
    await yorv.untilWritingIn('heron')
    await yorv.untilSaved(note, text)
  }
  expect(await yorv.read('Plan.md')).toBe('- [ ] Lamps')
})

test('on a slow disk, a card of a note moves on before the note is written, and stays where it is', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'Refit\n- [ ] Lamps\n- [ ] Lamps\n' } })
  const { page } = yorv
  await yorv.openNote('Plan', 'Refit')
  await page.getByRole('radio', { name: 'Kanban view' }).click()
  const lane = (name: string) => page.locator(`[data-lane="${name}"]`).getByRole('listitem')
  await lane('todo').first().waitFor()
  await yorv.whileStalled(async () => {
    await lane('todo').first().getByRole('button', { name: 'Move to in progress' }).press('Enter')
    // The second of two quick presses would not count.
    await yorv.press('Tab')
    await lane('in_progress').getByRole('button', { name: 'Move to done' }).press('Enter')
    await lane('done').waitFor()
  })
  await yorv.until('the finished task', async () => (await yorv.read('Plan.md')).includes('- [x] Lamps'))
  expect(await yorv.read('Plan.md')).toMatch(/^Refit\n- \[x\] Lamps ✅ \S+\n- \[ \] Lamps\n$/)
  expect([await lane('todo').count(), await lane('done').count()]).toEqual([1, 1])
  expect(await page.getByRole('alert').count()).toBe(0)
})

test('after a reference on a board, the next note is written in where its cursor is', async () => {
  const log = 'one\ntwo\nthree\nfour\nfive\nsix\nseven\neight\n'
  yorv = await Driver.start({
    notes: { 'Plan.md': 'Mine', 'Log.md': log, '_kanban/Refit.md': boardWith('See [[Plan]]') },
  })
  await yorv.openNote('Plan', 'Mine')
  await yorv.runCommand('Toggle Backlinks Panel')
  await yorv.page.getByRole('tabpanel').getByRole('button', { name: /Refit/ }).click()
  await yorv.page.locator('[data-card]', { hasText: 'See' }).waitFor()
  await yorv.openNote('Log', 'eight')
  await yorv.type('zero ')
  await yorv.untilSaved('Log.md', `zero ${log}`)
})

test('what is being typed on a board goes where its file goes, and deleted cards come back there', async () => {
  yorv = await Driver.start({ notes: { '_kanban/Refit.md': boardWith('Lamps', 'Chairs', 'Ropes'), 'Box/a.md': 'a' } })
  const { page } = yorv
  const card = (text: string) => page.getByRole('button', { name: text, exact: true })
  const field = (name: string) => page.getByRole('textbox', { name })
  await yorv.row('Refit').click()
  await page.getByRole('button', { name: 'Delete task: Chairs' }).click()
  await page.getByRole('button', { name: 'Undo' }).waitFor()
  await page.getByRole('button', { name: 'Add task to To Do' }).click()
  await yorv.type('Half a card')
  await card('Lamps').click()
  await yorv.type(' of brass')

  await yorv.chooseFor('Refit', 'Rename')
  await yorv.press('Control+a')
  await yorv.type('Voyage')
  await yorv.press('Enter')
  await yorv.row('Voyage').waitFor()
  await yorv.until('the new name', () => yorv.read('_kanban/Voyage.md'))
  await page.getByRole('button', { name: 'Undo' }).click()
  await card('Chairs').waitFor()
  // Another program tells nobody where it moves the file.
  await rename(join(yorv.vault, '_kanban/Voyage.md'), join(yorv.vault, 'Box/Trip.md'))
  await page.getByRole('tab', { name: 'Trip' }).waitFor()
  expect(await field('New task').inputValue()).toBe('Half a card')
  await field('Task').and(page.locator(':not([placeholder])')).press('Enter')
  await field('New task').press('Enter')
  await yorv.until('the cards', async () => {
    const text = await yorv.read('Box/Trip.md')
    return ['Lamps of brass', 'Chairs', 'Ropes', 'Half a card'].every((words) => text.includes(`"text": "${words}"`))
  })
  expect(await page.getByRole('alert').count()).toBe(0)
})

test('an open board shows what others write, and a card stays where the user writes in it', async () => {
  const text = boardWith('Lamps', 'Chairs')
  yorv = await Driver.start({ notes: { '_kanban/Refit.md': text } })
  const { page } = yorv
  const cards = (lane: number) => page.locator('[data-lane]').nth(lane).getByRole('listitem').allTextContents()
  await yorv.row('Refit').click()
  await page.getByRole('button', { name: 'Lamps', exact: true }).click()
  await yorv.type(' of brass')
  await yorv.press('ArrowLeft')
  // Both cards are in the last column now.
  await yorv.write(
    '_kanban/Refit.md',
    text.replaceAll('"column":0', '"column":2').replace('"text":"L', '"text":"Old L'),
  )
  await expect.poll(() => cards(2)).toEqual(['Chairs'])
  await yorv.type('z')
  await yorv.press('Enter')
  await expect.poll(() => cards(2)).toEqual(['Old Lamps of braszs', 'Chairs'])
})

test('a note that is opened beside a board stands beside the last note, and a board leaves the panes as they are', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'Mine', 'Log.md': 'Yours', '_kanban/Refit.md': boardWith('Lamps') } })
  const { page } = yorv
  const pane = (side: string, text: string) => page.locator(`[data-pane="${side}"] .cm-content`, { hasText: text })
  await yorv.row('Refit').click()
  await page.getByText('Lamps').waitFor()
  await yorv.chooseFor('Plan', 'Split Right')
  await yorv.untilWritingIn('Mine')
  await yorv.row('Refit').click()
  await page.getByText('Lamps').waitFor()
  await yorv.chooseFor('Log', 'Split Down')
  await yorv.untilWritingIn('Yours', 'secondary')
  await pane('primary', 'Mine').waitFor()
  await yorv.chooseFor('Refit', 'Split Right')
  await page.getByText('Lamps').waitFor()
  // The panes are behind the board.
  await yorv.press('Control+\\')
  await page.getByText('Open a note first').waitFor()
  await yorv.row('Log').click()
  await yorv.untilWritingIn('Yours', 'secondary')
  await pane('primary', 'Mine').waitFor()
})

test('a folder that is protected or locked first takes in what is being typed on its board', async () => {
  yorv = await Driver.start({ notes: { 'Secret/Refit.md': boardWith('Lamps') } })
  const { page } = yorv
  const folder = page.getByRole('treeitem', { name: 'Secret' })
  const openBoard = async () => {
    await folder.click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Unlock protected folder...' }).click()
    await page.getByLabel('Password', { exact: true }).fill('correct horse')
    await yorv.press('Enter')
    await yorv.row('Refit').click()
  }
  await yorv.row('Refit').click()
  await page.getByRole('button', { name: 'Add task to To Do' }).click()
  await yorv.type('Ropes')
  await yorv.protect(folder)
  await openBoard()
  await page.getByRole('button', { name: 'Lamps', exact: true }).click()
  await yorv.type(' and oil')
  await page.getByRole('button', { name: 'Add task to Doing' }).click()
  await yorv.type('Chairs')
  await page.getByRole('heading').getByRole('button', { name: 'Refit' }).click()
  await yorv.type('Voyage')
  await folder.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Lock protected folder' }).click()
  await page.getByText('This protected item is locked.').waitFor()

  await openBoard()
  await page.getByRole('heading', { name: 'Voyage' }).waitFor()
  const cards = () => page.locator('main section li').allTextContents()
  await expect.poll(cards).toEqual(['Lamps and oil', 'Ropes', 'Chairs'])
  expect(await page.getByText('could not be changed').count()).toBe(0)
})
