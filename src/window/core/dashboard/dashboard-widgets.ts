import { settingsService, settingsStore } from '../settings/settings-store.ts'
import { trackEvent, type EventProperties } from '../telemetry/track-event.ts'
import {
  collectionOf,
  DASHBOARD_WIDGET_LIMIT,
  isSameKind,
  nextWidgetId,
  parseDashboardWidgets,
  shownDashboardWidgets,
  storedDashboardWidgets,
  WIDGET_SIZES,
  widgetSize,
  type DashboardWidget,
  type WidgetCollection,
  type WidgetSize,
  type WidgetTemplate,
} from './widget-list.ts'

type Definitions = readonly WidgetCollection[] | null

export type WidgetChange = { move: 'up' | 'down' } | { size: WidgetSize }

function readLists(definitions: Definitions) {
  const { getSetting } = settingsStore.getState()
  const stored = storedDashboardWidgets(getSetting('dashboard.widgets'), getSetting('planner.showOnToday'), definitions)
  return { stored, shown: shownDashboardWidgets(stored, definitions) }
}

const write = (widgets: readonly DashboardWidget[]): void =>
  settingsService.setSetting('dashboard.widgets', JSON.stringify(widgets))

function report(event: string, widget: WidgetTemplate, definitions: Definitions, properties: EventProperties): void {
  const template = definitions?.find(({ id }) => id === collectionOf(widget))?.template
  void trackEvent(`dashboard_widget_${event}`, { kind: widget.kind, ...(template && { template }), ...properties })
}

/** Swaps a widget with the next visible one. Returns null if there is none. */
function moved(stored: readonly DashboardWidget[], shown: readonly DashboardWidget[], from: number, step: 1 | -1) {
  let to = from + step
  while (to in stored && !shown.includes(stored[to]!)) to += step
  return to in stored ? stored.with(from, stored[to]!).with(to, stored[from]!) : null
}

/** Changes the widgets on the dashboard's first page. */
export const dashboardWidgets = {
  /** False when the dashboard is full. */
  add(definitions: Definitions, widget: WidgetTemplate, source: string): boolean {
    const { stored, shown } = readLists(definitions)
    if (shown.length >= DASHBOARD_WIDGET_LIMIT) return false
    write([...stored, { id: nextWidgetId(widget, stored), ...widget }])
    report('added', widget, definitions, { source, widgets: shown.length + 1 })
    return true
  },

  update(definitions: Definitions, id: string, change: WidgetChange): void {
    const { stored, shown } = readLists(definitions)
    const widget = stored.find((other) => other.id === id)
    if (!widget) return
    if ('move' in change) {
      const next = moved(stored, shown, stored.indexOf(widget), change.move === 'up' ? -1 : 1)
      if (!next) return
      write(next)
      const position = shownDashboardWidgets(next, definitions).findIndex((other) => other.id === id)
      report('moved', widget, definitions, { direction: change.move, position })
    } else {
      const { size } = change
      const isAllowed = (WIDGET_SIZES[widget.kind] as readonly WidgetSize[]).includes(size)
      if (!isAllowed || size === widgetSize(widget)) return
      write(stored.map((other) => (other === widget ? { ...widget, size } : other)))
      report('resized', widget, definitions, { size })
    }
  },

  remove(definitions: Definitions, id: string, source: string): void {
    const { stored, shown } = readLists(definitions)
    const widget = stored.find((other) => other.id === id)
    if (!widget) return
    write(stored.filter((other) => other !== widget))
    report('removed', widget, definitions, { source, widgets: shown.length - 1 })
  },

  removeCollection(definitions: Definitions, collection: string): void {
    const { stored, shown } = readLists(definitions)
    const template = { kind: 'collection', collection } as const
    const count = shown.filter((widget) => isSameKind(widget, template)).length
    if (!count) return
    write(stored.filter((widget) => !isSameKind(widget, template)))
    report('removed', template, definitions, { source: 'collection_settings', widgets: shown.length - count })
  },

  /** For a collection that was created just now. Until the user changes the list, it is shown anyway. */
  placeNewCollection(definitions: readonly WidgetCollection[], { id }: WidgetCollection): void {
    if (!parseDashboardWidgets(settingsStore.getState().getSetting('dashboard.widgets'))) return
    dashboardWidgets.add(definitions, { kind: 'collection', collection: id }, 'new_collection')
  },

  /** For a collection that was deleted. */
  forgetCollection(collection: string): void {
    const stored = parseDashboardWidgets(settingsStore.getState().getSetting('dashboard.widgets'))
    const left = stored?.filter((widget) => collectionOf(widget) !== collection)
    if (left && left.length < stored!.length) write(left)
  },

  pickerOpened: (widgets: number): void => void trackEvent('dashboard_widget_picker_opened', { widgets }),
}
