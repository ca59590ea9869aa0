import { beforeEach, expect, test, vi } from 'vitest'
import { settingsService, settingsStore } from '../settings/settings-store.ts'
import { setEventTracker } from '../telemetry/track-event.ts'
import { dashboardWidgets } from './dashboard-widgets.ts'
import { parseDashboardWidgets, shownDashboardWidgets, storedDashboardWidgets } from './widget-list.ts'

const books = { id: 'books', template: 'book', onDashboard: true }
const films = { id: 'films', onDashboard: false }
const both = [books, films]

const store = (widgets: unknown) =>
  settingsStore.getState().setSettingValue('dashboard.widgets', widgets === '' ? '' : JSON.stringify(widgets))
const stored = () => settingsStore.getState().getSetting('dashboard.widgets')
const ids = () => parseDashboardWidgets(stored())?.map(({ id }) => id)
const recent = (id: string) => ({ id, kind: 'recent' })
const shelf = (collection: string) => ({ id: `collection:${collection}`, kind: 'collection', collection })

let events: [string, object?][] = []
beforeEach(() => {
  settingsStore.getState().reset()
  vi.spyOn(settingsService, 'setSetting').mockImplementation((key, value) =>
    settingsStore.getState().setSettingValue(key, value),
  )
  events = []
  setEventTracker((name, properties) => {
    events.push([name, properties])
    return true
  })
})

test.each([
  ['', true, ['recent', 'planner', 'collection:books']],
  ['no JSON', false, ['recent', 'collection:books']],
  ['{"id":"recent"}', true, ['recent', 'planner', 'collection:books']],
  ['[]', true, []],
  [
    JSON.stringify([recent('recent'), recent('recent'), null, { id: 'x', kind: 'clock' }, shelf(''), shelf('gone')]),
    true,
    ['recent'],
  ],
])('the setting %s shows what it can', (setting, hasPlanner, expected) => {
  const shown = shownDashboardWidgets(storedDashboardWidgets(setting, hasPlanner, both), both)
  expect(shown.map(({ id }) => id)).toEqual(expected)
})

test('repeated widgets get free ids, and a full dashboard takes no more', () => {
  const add = () => dashboardWidgets.add(both, { kind: 'recent' }, 'picker')
  expect([add(), add()]).toEqual([true, true])
  expect(ids()).toEqual(['recent', 'planner', 'collection:books', 'recent#2', 'recent#3'])
  dashboardWidgets.remove(both, 'recent#2', 'picker')
  add()
  expect(ids()!.at(-1)).toBe('recent#2')
  expect(events.at(-1)).toEqual(['dashboard_widget_added', { kind: 'recent', source: 'picker', widgets: 5 }])

  store([shelf('gone'), ...Array.from({ length: 11 }, (_, at) => recent(`r${at}`))])
  expect([add(), add(), ids()!.length]).toEqual([true, false, 13])
})

test('widgets change places with those that are shown, and keep to the sizes of their kind', () => {
  store([shelf('gone'), recent('recent'), shelf('gone too'), { id: 'planner', kind: 'planner', size: 'half' }])
  dashboardWidgets.update(both, 'recent', { move: 'up' })
  dashboardWidgets.update(both, 'planner', { size: 'half' })
  dashboardWidgets.update(both, 'recent', { size: 'half' })
  expect(events).toEqual([])
  dashboardWidgets.update(both, 'planner', { move: 'up' })
  dashboardWidgets.update(both, 'recent', { size: 'full' })
  expect(JSON.parse(stored())).toEqual([
    shelf('gone'),
    { id: 'planner', kind: 'planner' },
    shelf('gone too'),
    { ...recent('recent'), size: 'full' },
  ])
  expect(events).toEqual([
    ['dashboard_widget_moved', { kind: 'planner', direction: 'up', position: 0 }],
    ['dashboard_widget_resized', { kind: 'recent', size: 'full' }],
  ])
})

test('collections come and go with their widgets once the list is the user’s own', () => {
  dashboardWidgets.placeNewCollection(both, films)
  dashboardWidgets.forgetCollection('books')
  expect(stored()).toBe('')
  store([recent('recent')])
  dashboardWidgets.placeNewCollection(both, books)
  dashboardWidgets.placeNewCollection(both, books)
  expect(ids()).toEqual(['recent', 'collection:books', 'collection:books#2'])
  dashboardWidgets.removeCollection(both, 'books')
  expect(events.at(-1)![1]).toEqual({ kind: 'collection', template: 'book', source: 'collection_settings', widgets: 1 })
  store([recent('recent'), shelf('books')])
  dashboardWidgets.forgetCollection('books')
  expect(ids()).toEqual(['recent'])
})
