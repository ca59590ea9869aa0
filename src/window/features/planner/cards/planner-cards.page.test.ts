import { beforeEach, expect, test, vi } from 'vitest'
import type { AppBridge, CalendarEvent } from '#shared/channels/index.ts'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()
const DATE = '2027-01-07'
const DAILY = `Daily Notes - Yorv/${DATE}.md`
const SERIES = 'Daily Notes - Yorv/Recurring blocks.md'

const note = `Slept well.

## Schedule
- [ ] 9.45 – 12.00 Seating plan #deep-work
    - [[Outline]]
- [/] 13:15-15:45 Call the joiner #odd

Evening: read.
`
const recurring = `## Schedule
- 08:30-09:00 Inbox #admin @repeat:weekdays @id:abc123 @from:2027-01-01
`

beforeEach(() => bench.page.clock.setFixedTime(`${DATE}T08:00`))

interface ShowOptions {
  surface?: 'dashboard' | 'right_bar'
  answers?: Partial<AppBridge>
  timeFormat?: '12h' | '24h'
}

const vault = { [DAILY]: note, [SERIES]: recurring, 'Outline.md': '' }

async function showDay(
  notes: Record<string, string> = vault,
  { surface = 'dashboard', answers = {}, timeFormat = '24h' }: ShowOptions = {},
) {
  const { page } = bench
  await page.setViewportSize({ width: 1000, height: 760 })
  const settings = { 'planner.timeFormat': timeFormat }
  const world = await bench.show('features/planner/grid/planner.fixture.tsx', {
    props: { width: 560, height: 740, surface },
    notes,
    settings,
    answers,
  })
  const read = (path: string) => world.files.get(`/vault/${path}`)
  const open = async (name: RegExp) => {
    await page.getByRole('button', { name }).first().click()
    return page.getByRole('dialog')
  }
  return { ...world, page, settings, read, open }
}

test('what is typed quickly into a card all reaches the note, even when the card is closed at once', async () => {
  const { page, read, open } = await showDay(vault, { surface: 'right_bar' })
  const card = await open(/^Seating plan/)
  const title = card.getByRole('textbox', { name: 'Block title' })
  await title.click()
  await title.fill('Seats and lamps')
  await page.keyboard.press('Tab')
  // A later start comes before a later end.
  await page.keyboard.type('1300')
  await page.keyboard.press('Tab')
  await page.keyboard.type('1430')
  await page.keyboard.press('Escape')
  await expect
    .poll(() => read(DAILY))
    .toBe(note.replace(/- \[ \] 9.45.*\n.*\n/, '- [ ] 13:00-14:30 Seats and lamps #deep-work\n    - [[Outline]]\n'))
  expect(await card.count()).toBe(0)
})

test('with 12 hours, "3" means the afternoon for a block of the afternoon; what is deleted with it is said', async () => {
  const below = '15:45 Call the joiner #odd\n    Ask for oak\n    - [[Outline]]\n'
  const notes = { ...vault, [DAILY]: note.replace('15:45 Call the joiner #odd\n', below) }
  const { page, read, open } = await showDay(notes, { timeFormat: '12h' })
  const card = await open(/^Call the joiner/)
  await card.getByRole('textbox', { name: 'Start time' }).click()
  await page.keyboard.type('3')
  await page.keyboard.press('Tab')
  await page.keyboard.type('4')
  await page.keyboard.press('Enter')
  await expect.poll(() => read(DAILY)).toContain('- [/] 15:00-16:00 Call the joiner #odd\n    Ask for oak\n')
  await card.getByRole('textbox', { name: 'Block title' }).fill('Call the joiner now')
  await card.getByRole('button', { name: 'Delete block' }).click()
  await page.getByRole('button', { name: /^Call the joiner now/ }).waitFor()
  await card.getByText('Delete with 1 line?').click()
  // The card closes once the planner has read the note again.
  await card.waitFor({ state: 'detached' })
  expect(read(DAILY)).not.toContain('joiner')

  await page
    .getByRole('button', { name: /^New block/ })
    .first()
    .press('Enter')
  await page.keyboard.type('Oil the saw')
  await card.getByRole('textbox', { name: 'Start time' }).fill('2pm')
  const end = card.getByRole('textbox', { name: 'End time' })
  await end.fill('3')
  await end.press('Enter')
  await expect.poll(() => read(DAILY)).toContain('- [ ] 14:00-15:00 Oil the saw\n')
})

test('a title that is typed while somebody else changes the block is kept', async () => {
  const { page, read, open, writeOutside } = await showDay()
  const card = await open(/^Seating plan/)
  const title = card.getByRole('textbox', { name: 'Block title' })
  await title.fill('Seats')
  writeOutside(`/vault/${DAILY}`, note.replace('- [ ] 9.45', '- [x] 9.45'))
  await title.press('Enter')
  await expect.poll(() => read(DAILY)).toContain('- [x] 09:45-12:00 Seats #deep-work\n')

  await title.fill('Seats and lamps')
  writeOutside(`/vault/${DAILY}`, '## Schedule\n')
  await title.press('Enter')
  const again = page.getByRole('dialog', { name: 'New event or task' }).getByRole('textbox', { name: 'Block title' })
  expect(await again.inputValue()).toBe('Seats and lamps')
  await again.press('Enter')
  await expect.poll(() => read(DAILY)).toBe('## Schedule\n- [ ] 09:45-12:00 Seats and lamps #deep-work\n')
})

test('a later start takes the end along', async () => {
  const { page, read, open } = await showDay()
  const card = await open(/^Seating plan/)
  await card.getByRole('textbox', { name: 'Start time' }).fill('14:30')
  expect(await card.getByRole('textbox', { name: 'End time' }).inputValue()).toBe('16:45')
  await page.keyboard.press('Enter')
  await expect.poll(() => read(DAILY)).toContain('- [ ] 14:30-16:45 Seating plan')
  await page.keyboard.press('Escape')
  await page
    .getByRole('button', { name: /^New block/ })
    .first()
    .press('Enter')
  await page.keyboard.type('Oil the saw')
  await card.getByRole('textbox', { name: 'Start time' }).fill('23:45')
  await page.keyboard.press('Enter')
  await expect.poll(() => read(DAILY)).toContain('- [ ] 23:45-24:00 Oil the saw\n')
})

test('a new note for a block closes the card, which would take what is typed next', async () => {
  const { page, read, open } = await showDay(vault, { surface: 'right_bar' })
  const card = await open(/^Seating plan/)
  await card.getByRole('button', { name: 'Notes' }).click()
  await card.waitFor({ state: 'detached' })
  await page.keyboard.press('Space')
  expect(read(DAILY)!.match(/\[\[Seating plan/g)).toHaveLength(1)
})

test('a card that is saved slowly leaves the next one alone', async () => {
  const { page, read, open, bridge } = await showDay()
  const { writeNoteText } = bridge
  let letWrite = () => {}
  const disk = new Promise<void>((resolve) => (letWrite = resolve))
  bridge.writeNoteText = async (...given) => {
    await disk
    return writeNoteText(...given)
  }
  const card = await open(/^Seating plan/)
  const title = card.getByRole('textbox', { name: 'Block title' })
  await title.fill('Seats')
  await page.keyboard.press('Escape')
  await open(/^Call the joiner/)
  await expect.poll(() => title.inputValue()).toBe('Call the joiner #odd')
  letWrite()
  await page.getByRole('button', { name: /^Seats/ }).waitFor()
  await title.fill('Call Ada')
  await page.keyboard.press('Enter')
  await expect.poll(() => read(DAILY)).toContain('- [/] 13:15-15:45 Call Ada\n')
  expect(read(DAILY)).toContain('12:00 Seats #deep-work\n')
})

test('one day of a series is copied when it is done, and left out when it is deleted; a tag that is no type stays', async () => {
  const { page, read, open } = await showDay()
  const card = await open(/^Inbox/)
  const repeat = card.getByRole('combobox', { name: 'Repeat' })
  await repeat.selectOption('Does not repeat')
  await expect.poll(() => read(SERIES)).toContain(`@from:2027-01-01 @until:${DATE}\n`)
  await repeat.selectOption('Every weekday (Monday to Friday)')
  await expect.poll(() => read(SERIES)).toBe(recurring)
  await card.getByRole('checkbox', { name: 'Mark done' }).click()
  await card.getByRole('checkbox', { name: 'Mark not done' }).waitFor()
  expect(read(DAILY)).toContain('- [x] 08:30-09:00 Inbox #admin @series:abc123\n')
  expect(read(SERIES)).toContain(`@from:2027-01-01 @skip:${DATE}\n`)
  await card.getByText('Repeats every weekday').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  await card.getByRole('button', { name: 'Edit all days' }).click()
  await card.getByText('Every day it repeats').waitFor()
  await card.getByRole('combobox', { name: 'Repeat' }).selectOption('Custom days...')
  for (const day of ['Monday', 'Friday']) await card.getByRole('button', { name: day }).click()
  await expect.poll(() => read(SERIES)).toContain('@repeat:weekly:mon,thu,fri ')
  await page.keyboard.press('Escape')

  await open(/^Call the joiner/)
  await card.getByRole('radio', { name: 'Meeting' }).click()
  await expect.poll(() => read(DAILY)).toContain('- [/] 13:15-15:45 Call the joiner #odd #meeting\n')
  await card.getByRole('button', { name: 'Delete block' }).click()
  await card.getByRole('button', { name: 'Click again to delete' }).click()
  await expect.poll(() => read(DAILY)).not.toContain('joiner')
  expect(read(DAILY)).toContain('\nEvening: read.\n')
})

test('a new block repeats and has a type; what could not be saved comes back in its card', async () => {
  const { page, read, bridge } = await showDay({ [DAILY]: '## Schedule\n', [SERIES]: recurring })
  const label = page.getByText('10:00', { exact: true })
  // The day begins at midnight, and then shows the present hour.
  await page.waitForFunction(() => [...document.querySelectorAll('*')].some(({ scrollTop }) => scrollTop > 0))
  const hour = (await label.boundingBox())!
  await page.mouse.click(hour.x + 200, hour.y + hour.height / 2 + 4)
  const card = page.getByRole('dialog', { name: 'New event or task' })
  await card.getByRole('radio', { name: 'Deep work' }).click()
  await card.getByRole('combobox', { name: 'Repeat' }).selectOption('Weekly on Thursday')
  const title = card.getByRole('textbox', { name: 'Block title' })
  await title.fill('Write')

  const { writeNoteText } = bridge
  let refuse = () => {}
  const disk = new Promise<never>((_, reject) => (refuse = () => reject(new Error('EACCES: permission denied'))))
  const writing = vi.fn(() => disk)
  bridge.writeNoteText = writing
  await page.keyboard.press('Enter')
  // The next keys are for what lies behind the card.
  await card.waitFor({ state: 'detached' })
  await expect.poll(() => writing.mock.calls.length).toBe(1)
  refuse()
  await expect.poll(() => title.inputValue()).toBe('Write')
  bridge.writeNoteText = writeNoteText

  await page.keyboard.press('Enter')
  await expect.poll(() => read(DAILY)).toMatch(/^- \[ \] 10:00-10:30 Write #deep-work @series:\w+$/m)
  await expect
    .poll(() => read(SERIES))
    .toMatch(/^- 10:00-10:30 Write #deep-work @repeat:weekly:thu @id:\w+ @from:2027-01-07 @skip:2027-01-07$/m)

  // Escape discards a title, a click beside the card doesn't.
  for (const text of ['Discarded', 'Rest']) {
    await page.mouse.click(hour.x + 200, hour.y + hour.height / 2 + 52)
    await page.keyboard.type(text)
    if (text === 'Rest') await page.mouse.click(5, 5)
    else await page.keyboard.press('Escape')
    await card.waitFor({ state: 'detached' })
  }
  await expect.poll(() => read(DAILY)).toContain('11:00-11:30 Rest')
  expect(read(DAILY)).not.toContain('Discarded')
})

test('settings take effect at once', async () => {
  const { page, settings } = await showDay()
  await page.getByRole('button', { name: 'Calendar settings' }).click()
  const dialog = page.getByRole('dialog', { name: 'Calendar settings' })
  const [start, end] = ['Work day starts', 'Work day ends'].map((name) => dialog.getByRole('textbox', { name }))
  // An end before the start is not kept.
  await end!.fill('08:00')
  await end!.press('Enter')
  await expect.poll(() => end!.inputValue()).toBe('18:00')
  await start!.fill('19')
  await end!.fill('23:30')
  await end!.press('Enter')
  await expect.poll(() => settings).toMatchObject({ 'planner.workStart': 1140, 'planner.workEnd': 1410 })

  await dialog.getByRole('textbox', { name: 'New type name' }).fill('Meeting')
  await page.keyboard.press('Enter')
  await dialog.getByText('#meeting-2').waitFor()
  await dialog.getByRole('button', { name: 'Colour for Deep work' }).click()
  await dialog.getByRole('radio', { name: '#14b8a6' }).click()
  const name = dialog.getByRole('textbox', { name: 'Type name' }).nth(1)
  await name.fill('Focus')
  await name.press('Enter')
  await dialog.getByRole('button', { name: 'Delete Admin' }).click()
  await dialog.getByRole('radio', { name: '12-hour' }).click()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Seating plan, 9:45am - 12pm, Focus' }).click()
  await page.getByRole('dialog').getByRole('radio', { name: 'Focus', checked: true }).waitFor()
  expect(await page.getByRole('radio', { name: 'Admin' }).count()).toBe(0)
})

const calendarEvent = (eventKey: string, title: string, start: string, end: string) =>
  ({
    eventKey,
    title,
    startAt: `${DATE}T${start}:00`,
    endAt: `${DATE}T${end}:00`,
    attendees: [{ email: 'me', self: true }, { email: 'ada' }],
    location: '',
    conferenceUrl: 'meet.example.com/x',
  }) as unknown as CalendarEvent

test('notes of an event let a block follow it; a drawing under a block shows as a picture', async () => {
  const drawing = { elements: [{ id: 'a', type: 'rectangle', x: 0, y: 0, width: 90, height: 50, seed: 1 }] }
  const text = '## Schedule\n- [ ] 13:00-14:00 Draw\n    - [[Floor.excalidraw]]\n'
  const events = [{ event: calendarEvent('e1', 'Budget call', '10:00', '11:00') }]
  const { page, read, open, bridge } = await showDay(
    { [DAILY]: text, 'Floor.excalidraw': JSON.stringify(drawing), 'Budget.md': '' },
    {
      answers: {
        calendarGetEventsForRange: async () => ({
          connected: true,
          fromCache: false,
          fetchedAt: Date.parse(DATE),
          days: [{ date: DATE, events }],
        }),
        calendarCreateMeetingNote: async () => ({ success: true, path: '/vault/Budget.md', alreadyExisted: false }),
      },
    },
  )
  const opened = vi.fn(async () => true)
  bridge.openExternal = opened
  const card = await open(/^Budget call/)
  await card.getByText('1 guest').waitFor()
  await card.getByRole('button', { name: 'Join' }).click()
  await expect.poll(() => opened.mock.calls).toEqual([['https://meet.example.com/x']])
  await card.getByRole('button', { name: 'Take notes' }).click()
  await expect
    .poll(() => read(DAILY))
    .toContain('## Schedule\n- [ ] 10:00-11:00 Budget call #meeting @gcal:e1\n    - [[Budget]]\n')
  await open(/^Budget call/)
  await card.getByRole('button', { name: 'Unlink' }).click()
  await card.getByRole('combobox', { name: 'Repeat' }).waitFor()
  expect(read(DAILY)).not.toContain('@gcal')
  await page.keyboard.press('Escape')

  await open(/^Draw/)
  await card.locator('.planner-sketch-thumb svg').waitFor()
})

test('a day is summed up; what is left from earlier days can be dragged onto it', async () => {
  const { page, read } = await showDay({
    [DAILY]: `${note}\n- [x] Buy rye flour ✅ ${DATE}\n`,
    'Plan.md': `- [ ] Pay the joiner 📅 2027-01-05\n- [ ] Buy rope 📅 2027-01-05\n- [ ] Call Ada 📅 ${DATE}\n`,
  })
  await page.getByRole('checkbox', { name: 'Mark done: Call Ada' }).click()
  const ticked = page.getByRole('checkbox', { name: 'Reopen: Call Ada' })
  await ticked.waitFor()
  // The keys would overtake a script that is still on its way.
  const heard = await page.evaluateHandle(() => ({
    key: new Promise((resolve) => addEventListener('keydown', ({ key }) => resolve(key), { once: true })),
  }))
  await page.keyboard.press('Enter')
  await page.keyboard.press('a')
  expect([await heard.evaluate(({ key }) => key), await ticked.count()]).toEqual(['a', 1])
  await page.getByRole('button', { name: /2 overdue/ }).click()
  const left = page.getByRole('group', { name: 'Still open from earlier days: 2 overdue' })
  const hour = (await page.getByText('08:00', { exact: true }).boundingBox())!
  await left.getByText('Pay the joiner').hover()
  await page.mouse.down()
  await page.mouse.move(hour.x + 200, hour.y + 10, { steps: 5 })
  await page.mouse.move(hour.x + 200, hour.y + hour.height / 2 + 4, { steps: 5 })
  await page.mouse.up()
  await expect.poll(() => read('Plan.md')).toMatch(/^- \[ \] 08:00 - 08:30 Pay the joiner .*2027-01-07/)
  await page.getByRole('group', { name: /^Still open/ }).waitFor({ state: 'detached' })

  await page.getByRole('button', { name: /Thu/ }).first().click()
  const panel = page.getByRole('dialog', { name: 'Your day, Thursday, January 7' })
  await panel.getByText('Slept well.').waitFor()
  await panel.getByText('Evening: read.').waitFor()
  await panel.getByText('Buy rye flour').last().waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await panel.getByRole('button', { name: /Seating plan/ }).click()
  await page.getByRole('dialog', { name: 'Time block' }).waitFor()
  expect(await panel.count()).toBe(0)
})
