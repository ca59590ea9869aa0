import { fakeDesktop } from '#desktop/fake/index.ts'
import type { Page } from '#main/channels/index.ts'
import { registerFoundationHost } from '#main/sync-host/channels.ts'
import type { AppBridge } from '#shared/channels/index.ts'
import { syncHostChannels } from '#shared/channels/sync-host.ts'

type Handler = (page: Page, ...args: unknown[]) => Promise<unknown>

/** The host of the main process, and the bridge of the one page that uses it. */
export function startFoundationHost(dataFolder: string) {
  const desktop = fakeDesktop()
  const handlers = new Map<string, Handler>()
  const listeners: (() => void)[] = []
  let page: Page

  const host = registerFoundationHost({
    channels: {
      handle: (name, handler) => void handlers.set(name, handler as Handler),
      listen: () => {},
    },
    getMainPage: () => page,
    dataFolder,
    desktop,
  })

  /** The page is left, and another one takes its place. */
  function load(): AppBridge {
    const next = { mode: 'main', alive: true, onGone: (listener: () => void) => void listeners.push(listener) }
    if (page) Object.assign(page, { alive: false })
    for (const listener of listeners.splice(0)) listener()
    page = next as unknown as Page
    return bridgeOf(page)
  }

  const bridgeOf = (caller: Page) =>
    Object.fromEntries(
      Object.entries(syncHostChannels).map(([member, { channel }]) => [
        member,
        async (...args: unknown[]) => handlers.get(channel)!(caller, ...args),
      ]),
    ) as unknown as AppBridge

  return { host, desktop, load, bridgeOf }
}
