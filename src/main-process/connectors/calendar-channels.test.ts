import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeDesktop } from '#desktop/fake/index.ts'
import type { CalendarEvent, CalendarRange, RequestAnswer, RequestName } from '#shared/channels/index.ts'
import { dateFromToday, todayDateString } from '#shared/paths/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import type { ChannelRegistry, Page } from '../channels/index.ts'
import { openIndexDatabase } from '../database/index.ts'
import type { Context } from './context.ts'
import { CLIENT, startGoogleStandIn, type ApiAnswer } from './fixtures/google-stand-in.ts'
import { createConnectorsSubject } from './subject.ts'

const today = todayDateString()
const at = (time: string, date = today) => ({ dateTime: new Date(`${date}T${time}`).toISOString() })
const MEETING = {
  id: 'm1',
  summary: 'Q1/Q2: [plan]?',
  start: at('09:30'),
  end: at('10:00'),
  location: 'Room 4',
  hangoutLink: 'https://meet.example/x',
  attendees: [{ email: 'ada@example.org', displayName: 'Ada', self: true }, { email: 'bo@example.org' }],
}

async function setUp() {
  for (const level of ['warn', 'info', 'log', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  const answers = { events: { items: [MEETING] } as ApiAnswer }
  const google = await startGoogleStandIn({
    '/calendar/v3/users/me/calendarList': 403,
    '/calendar/v3/calendars/primary/events': () => answers.events,
  })
  vi.stubEnv('YORV_GOOGLE_BASE_URL', google.address)
  vi.stubEnv('YORV_GOOGLE_CLIENT_ID', CLIENT.clientId)
  vi.stubEnv('YORV_GOOGLE_CLIENT_SECRET', CLIENT.clientSecret)
  const folder = tempFolder()
  const vault = join(folder, 'vault')
  const index = openIndexDatabase(join(folder, 'yorv.db'))
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    index.getDb().close()
    rmSync(folder, { recursive: true })
    await google.close()
  })
  const handlers = new Map<string, (...args: unknown[]) => unknown>()
  const handle = ((name: string, handler: never) => handlers.set(name, handler)) as ChannelRegistry['handle']
  const sent: [event: string, entry: { path: string }][] = []
  const desktop = fakeDesktop()
  desktop.openAddress = async (url) => void google.visit(url)
  const start = () =>
    createConnectorsSubject({
      channels: { handle, listen() {} },
      desktop,
      index,
      indexing: { indexNoteContent() {} } as unknown as Context['indexing'],
      dataFolder: folder,
      getVaultPath: () => vault,
      getMainPage: () => ({ send: (...event: (typeof sent)[0]) => sent.push(event) }) as unknown as Page,
      assertInsideVault() {},
    })
  start()
  const ask = <Name extends RequestName>(name: Name, ...args: unknown[]) =>
    handlers.get(name)!(null, ...args) as Promise<RequestAnswer<Name>>
  expect(await ask('calendar-connect')).toMatchObject({ success: true })
  return { folder, vault, ask, sent, answers, desktop, start }
}

const titles = (days: { events: { event: CalendarEvent }[] }[]) =>
  days.map(({ events }) => events.map(({ event }) => event.title))

test('when the calendar fails, the events fetched before it stay', async () => {
  const { folder, ask, answers } = await setUp()
  const range = (source: CalendarRange['source']) =>
    ask('calendar-get-events-for-range', { start: today, end: dateFromToday(1), source })
  const live = await range('live')
  expect([live.fromCache, titles(live.days)]).toEqual([false, [['Q1/Q2: [plan]?'], []]])

  answers.events = 500
  const expected = { connected: true, fromCache: true, fetchedAt: live.fetchedAt, days: live.days }
  expect(await range('live')).toEqual({ ...expected, error: 'Error: Calendar API error (500): 500' })
  expect(await range('cache')).toEqual(expected)
  expect(readFileSync(join(folder, 'calendar-snapshot.json'), 'utf8')).toContain('Q1/Q2')

  await ask('calendar-disconnect')
  expect(readdirSync(folder).filter((name) => name.startsWith('calendar'))).toEqual([])
  expect(await range('live')).toEqual({ connected: false, days: [], fetchedAt: null, fromCache: false })
})

test('the calendar comes back when the user unlocks the keyring late', async () => {
  const { ask, desktop, start } = await setUp()
  let unlock = (_isUnlocked: boolean) => {}
  desktop.keystore.unlock = () => new Promise((resolve) => (unlock = resolve))
  desktop.has.keystore = false
  start()
  expect((await ask('calendar-status')).connected).toBe(false)
  desktop.has.keystore = true
  unlock(true)
  await vi.waitFor(async () => expect((await ask('calendar-status')).connected).toBe(true))
})

test('an event has one note, also when asked for twice at once, and another after that was deleted', async () => {
  const { vault, ask, sent } = await setUp()
  const { events } = await ask('calendar-get-today-events')
  const create = () => ask('calendar-create-meeting-note', events[0]!.event)
  const [first, second] = await Promise.all([create(), create()])
  const path = `${vault}/Meetings - Yorv/Meeting - Q1-Q2- (plan)- - ${today} 0930.md`
  expect([first.path, second.path, (await create()).alreadyExisted]).toEqual([path, path, true])
  expect(sent.map(([event, { path: added }]) => [event, added])).toEqual([['file-added', `${vault}/Meetings - Yorv`]])
  const text = readFileSync(path, 'utf8')
  expect(text).toMatch(
    /^# Q1\/Q2: \[plan\]\?\n\n.+ - .+ - .+\n\nLocation: Room 4\n\nJoin: https:\/\/meet\.example\/x\n\n/,
  )
  expect(text.endsWith('\n\nAttendees: Ada, bo@example.org\n\n## Notes\n\n')).toBe(true)

  const linked = async () => (await ask('calendar-get-today-events')).events[0]!.notePath
  expect(await linked()).toBe(path)
  rmSync(path)
  expect(await linked()).toBeNull()
  expect([(await create()).alreadyExisted, existsSync(path)]).toEqual([false, true])

  // Another event with the same title and time takes the next free name, and leaves the note alone.
  const before = statSync(path).mtimeMs
  const other = await ask('calendar-create-meeting-note', { ...events[0]!.event, eventKey: 'other' })
  expect([other.path, statSync(path).mtimeMs]).toEqual([path.replace('.md', ' (1).md'), before])
})
