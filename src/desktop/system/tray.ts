import { readFile } from 'node:fs/promises'
import { createSerialQueue } from '#shared/serial-queue.ts'
import type { Tray, TrayOptions } from '../types.ts'
import { connectBus, hasOwner, onOwnerChanged, type Bus, type Target } from './bus.ts'
import { MENU_PATH, serveTrayMenu } from './tray-menu.ts'

const ITEM_PATH = '/StatusNotifierItem'
const ITEM = 'org.kde.StatusNotifierItem'
const WATCHER: Target = {
  name: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
}

let count = 0

/**
 * Puts an icon into the tray, now or as soon as the desktop has one.
 * Each icon has a connection of its own: every host removes it when that closes.
 */
export async function createTrayIcon(
  options: TrayOptions,
  changed: (present: boolean) => void,
): Promise<Tray & { present: boolean }> {
  const icon = await readIcon(options.icon)
  const bus = await connectBus('session')
  const name = `${ITEM}-${process.pid}-${++count}`
  await bus.requestName(name)
  const nothing = { takes: 'ii', run: () => {} }
  bus.serve(ITEM_PATH, ITEM, {
    properties: {
      Category: { signature: 's', read: () => 'ApplicationStatus' },
      Id: { signature: 's', read: () => 'yorv' },
      Title: { signature: 's', read: () => options.tooltip },
      Status: { signature: 's', read: () => 'Active' },
      WindowId: { signature: 'i', read: () => 0 },
      IconName: { signature: 's', read: () => '' },
      IconPixmap: { signature: 'a(iiay)', read: () => [icon] },
      ToolTip: { signature: '(sa(iiay)ss)', read: () => ['', [], options.tooltip, ''] },
      ItemIsMenu: { signature: 'b', read: () => false },
      Menu: { signature: 'o', read: () => MENU_PATH },
    },
    methods: {
      Activate: { takes: 'ii', run: () => void setImmediate(options.click) },
      SecondaryActivate: nothing,
      ContextMenu: nothing,
      Scroll: { takes: 'is', run: () => {} },
    },
  })
  const setMenu = serveTrayMenu(bus)
  setMenu(options.menu)

  let present = await register(bus, name)
  const inTurn = createSerialQueue()
  let closed = false
  const check = () => {
    void inTurn(async () => {
      const now = !closed && (await register(bus, name))
      if (closed || now === present) return
      present = now
      changed(now)
    })
  }
  await onOwnerChanged(bus, WATCHER.name, check)
  await bus.onSignal(WATCHER, 'StatusNotifierHostRegistered', check)
  await bus.onSignal(WATCHER, 'StatusNotifierHostUnregistered', check)
  // For a tray that came while the listeners were being set.
  check()

  return {
    get present() {
      return present
    },
    setMenu,
    destroy() {
      closed = true
      bus.close()
    },
  }
}

/** True when the icon can be seen: a watcher alone, without a panel that draws the icons, shows nothing. */
async function register(bus: Bus, name: string): Promise<boolean> {
  if (!(await hasOwner(bus, WATCHER.name))) return false
  try {
    await bus.call(WATCHER, 'RegisterStatusNotifierItem', 's', [name])
    const properties = { ...WATCHER, interface: 'org.freedesktop.DBus.Properties' }
    const [shown] = await bus.call(properties, 'Get', 'ss', [WATCHER.interface, 'IsStatusNotifierHostRegistered'])
    return (shown as { value: unknown }).value === true
  } catch {
    return false
  }
}

/** Width, height and pixels as alpha, red, green, blue. */
async function readIcon(path: string): Promise<[number, number, Buffer]> {
  const { PNG } = await import('pngjs')
  const { width, height, data } = PNG.sync.read(await readFile(path))
  const pixels = Buffer.alloc(data.length)
  for (let at = 0; at < data.length; at += 4)
    pixels.writeUInt32BE(((data.readUInt32BE(at) >>> 8) | (data[at + 3]! << 24)) >>> 0, at)
  return [width, height, pixels]
}
