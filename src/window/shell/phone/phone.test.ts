import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { appStore } from '#core/workspace/index.ts'
import { toTaskInfos, type ActionItem } from '#core/tasks/index.ts'
import { trackPullDown, trackSwipe } from './gestures.ts'
import { goBack } from './navigation.ts'
import { scheduleTaskReminders, type LocalNotifications } from './schedule-reminders.ts'

beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 0, 28, 8, 30), toFake: ['Date'] }))
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const tasksOf = (...lines: string[]) =>
  toTaskInfos(
    lines.map(
      (text, index) =>
        ({ id: `${index}`, text, status: 'open', note_path: '/v/a.md', tags: '[]' }) as unknown as ActionItem,
    ),
    { today: '2026-01-28', globalFilter: '', dailyNoteDate: () => null },
  )

/** A phone that holds one reminder of old and one notification of another part. */
function startPhone(display = 'granted') {
  const pending = [
    { id: 1, extra: { yorv: 'task' } },
    { id: 2, extra: null },
  ]
  const scheduled: [at: string, title: string, body: string][] = []
  const cancelled: unknown[] = []
  const notifications: Partial<LocalNotifications> = {
    checkPermissions: async () => ({ display }),
    requestPermissions: async () => ({ display }),
    getPending: async () => ({ notifications: pending }),
    cancel: async (request) => cancelled.push(...request.notifications),
    schedule: async (request) =>
      scheduled.push(
        ...request.notifications.map(({ schedule: { at }, title, body }): [string, string, string] => [
          `${at.getDate()} ${at.getHours()}:${at.getMinutes()}`,
          title,
          body,
        ]),
      ),
  }
  vi.stubGlobal('window', {
    phoneRuntime: { isNative: () => true, platformName: () => 'ios', plugins: { LocalNotifications: notifications } },
  })
  return { scheduled, cancelled }
}

const options = { enabled: true, daySummary: true, leadMinutes: 30 }

test('tasks with a time are told before it, all others in the morning of their day', async () => {
  const { scheduled, cancelled } = startPhone()
  const infos = tasksOf(
    '09:10 Ferry 📅 2026-01-28',
    '08:50 Too late 📅 2026-01-28',
    '00:10 Night train 📅 2026-01-30',
    'Pay 📅 2026-01-29',
    'Call 📅 2026-01-29',
    'Not before 🛫 2026-01-30 📅 2026-01-29',
    'Far away 📅 2026-02-05',
  )
  await scheduleTaskReminders(infos, options)
  expect(scheduled.map(([at, , body]) => [at, body])).toEqual([
    ['28 8:40', 'Ferry'],
    ['29 9:0', 'Pay and 1 more'],
    ['29 23:40', 'Night train'],
  ])
  expect([scheduled[0]![1], scheduled[1]![1], cancelled]).toEqual([
    expect.stringMatching(/^Task due at .*9.10/),
    '2 tasks due today',
    [{ id: 1 }],
  ])
})

test('the phone takes sixty reminders; without leave, or switched off, only the old ones go', async () => {
  const many = tasksOf(
    ...Array.from({ length: 70 }, (_, minute) => `10:${String(minute % 60).padStart(2, '0')} x 📅 2026-01-29`),
  )
  const phone = startPhone()
  await scheduleTaskReminders(many, options)
  expect(phone.scheduled).toHaveLength(60)
  for (const [display, enabled] of [
    ['denied', true],
    ['granted', false],
  ] as const) {
    const { scheduled, cancelled } = startPhone(display)
    await scheduleTaskReminders(many, { ...options, enabled })
    expect([scheduled, cancelled]).toEqual([[], [{ id: 1 }]])
  }
})

test.each([
  ['far enough', [[90, 10]], 1],
  [
    'only once',
    [
      [90, 0],
      [200, 0],
    ],
    1,
  ],
  ['too short', [[79, 0]], 0],
  [
    'too steep before',
    [
      [20, 50],
      [90, 0],
    ],
    0,
  ],
  ['the other way', [[-90, 0]], 0],
] as const)('a swipe to the right %s', (_name, moves, times) => {
  const onTrigger = vi.fn()
  const swipe = trackSwipe('right', { onTrigger })
  const at = (clientX: number, clientY: number, target: unknown = null) => ({ target, touches: [{ clientX, clientY }] })
  swipe.start(at(10, 10))
  for (const [x, y] of moves) swipe.move(at(10 + x, 10 + y))
  expect(onTrigger).toHaveBeenCalledTimes(times)
  swipe.start(at(10, 10, { closest: () => ({}) }))
  swipe.move(at(200, 10))
  expect(onTrigger).toHaveBeenCalledTimes(times)
})

test('a list is pulled down only from its top', () => {
  vi.stubGlobal('getComputedStyle', () => ({ overflowY: 'auto' }))
  const onTrigger = vi.fn()
  const pull = trackPullDown({ onTrigger })
  for (const scrollTop of [5, 0]) {
    pull.start({ target: { closest: () => null, scrollTop }, touches: [{ clientX: 0, clientY: 0 }] })
    pull.move({ target: null, touches: [{ clientX: 0, clientY: 80 }] })
  }
  expect(onTrigger).toHaveBeenCalledTimes(1)
})

test('back leads from note to note, to the dashboard, through the views and out', () => {
  const state = appStore.getState
  appStore.setState(appStore.getInitialState(), true)
  state().setCurrentView('tasks')
  state().setCurrentView('files')
  state().openNote('/v/a.md', false, {})
  state().openNote('/v/b.md', false, {})
  const places: unknown[] = []
  while (goBack()) {
    const { currentView, dashboardOverlay, tabs } = state()
    places.push([currentView, dashboardOverlay, tabs[0]?.path])
    if (places.length > 9) break
  }
  expect(places).toEqual([
    ['files', false, '/v/a.md'],
    ['files', true, '/v/a.md'],
    ['tasks', true, '/v/a.md'],
    ['files', true, '/v/a.md'],
  ])
})
