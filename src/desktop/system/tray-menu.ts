import type { TrayItem } from '../types.ts'
import type { Bus } from './bus.ts'

export const MENU_PATH = '/MenuBar'
const INTERFACE = 'com.canonical.dbusmenu'

/** Offers the tray's menu to the desktop that draws it. The returned function replaces its items. */
export function serveTrayMenu(bus: Bus): (menu: TrayItem[]) => void {
  let items = new Map<number, TrayItem>()
  let revision = 1
  let nextId = 1

  const properties = (item: TrayItem, wanted: string[]) => {
    const all = item.separator
      ? { type: bus.variant('s', 'separator') }
      : {
          // A single underscore would mark the letter that follows.
          label: bus.variant('s', item.label.replaceAll('_', '__')),
          enabled: bus.variant('b', item.enabled !== false),
        }
    return wanted.length ? Object.fromEntries(Object.entries(all).filter(([key]) => wanted.includes(key))) : all
  }
  const event = (id: number, kind: string) => {
    const click = kind === 'clicked' ? items.get(id)?.click : undefined
    // Outside of the library, which would answer the caller with an error of ours and hide it.
    if (click) setImmediate(click)
  }

  bus.serve(MENU_PATH, INTERFACE, {
    properties: {
      Version: { signature: 'u', read: () => 3 },
      TextDirection: { signature: 's', read: () => 'ltr' },
      Status: { signature: 's', read: () => 'normal' },
      IconThemePath: { signature: 'as', read: () => [] },
    },
    methods: {
      GetLayout: {
        takes: 'iias',
        gives: 'u(ia{sv}av)',
        run(parent: number, depth: number, wanted: string[]) {
          const item = items.get(parent)
          if (item) return [revision, [parent, properties(item, wanted), []]]
          const children =
            depth === 0
              ? []
              : [...items].map(([id, child]) => bus.variant('(ia{sv}av)', [id, properties(child, wanted), []]))
          return [revision, [0, { 'children-display': bus.variant('s', 'submenu') }, children]]
        },
      },
      GetGroupProperties: {
        takes: 'aias',
        gives: 'a(ia{sv})',
        run: (ids: number[], wanted: string[]) =>
          [...items]
            .filter(([id]) => !ids.length || ids.includes(id))
            .map(([id, item]) => [id, properties(item, wanted)]),
      },
      GetProperty: {
        takes: 'is',
        gives: 'v',
        run(id: number, name: string) {
          const item = items.get(id)
          return (item && Object.values(properties(item, [name]))[0]) ?? bus.variant('s', '')
        },
      },
      Event: { takes: 'isvu', run: (id: number, kind: string) => event(id, kind) },
      EventGroup: {
        takes: 'a(isvu)',
        gives: 'ai',
        run(events: [number, string][]) {
          for (const [id, kind] of events) event(id, kind)
          return []
        },
      },
      AboutToShow: { takes: 'i', gives: 'b', run: () => false },
      AboutToShowGroup: { takes: 'ai', gives: 'aiai', run: () => [[], []] },
    },
  })

  return (menu) => {
    // New numbers each time, so that a click on the menu before meets nothing.
    items = new Map(menu.map((item) => [nextId++, item]))
    bus.emit(MENU_PATH, INTERFACE, 'LayoutUpdated', 'ui', [++revision, 0])
  }
}
