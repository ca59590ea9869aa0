import type { NotificationOptions } from '../types.ts'
import type { Bus, Target } from './bus.ts'

const SERVER: Target = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}

/** Rejects when the desktop shows no notifications. */
export async function createNotifier(bus: Bus, icon: string): Promise<(options: NotificationOptions) => Promise<void>> {
  const [capabilities] = (await bus.call(SERVER, 'GetCapabilities')) as [string[]]
  const markup = capabilities.includes('body-markup')
  const clicks = new Map<number, () => void>()
  await bus.onSignal(SERVER, 'ActionInvoked', (id) => clicks.get(id as number)?.())
  await bus.onSignal(SERVER, 'NotificationClosed', (id) => clicks.delete(id as number))

  return async ({ title, body, silent, click }) => {
    const text = markup ? body.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;') : body
    const hints = {
      'desktop-entry': bus.variant('s', 'yorv'),
      ...(silent
        ? { 'suppress-sound': bus.variant('b', true) }
        : { 'sound-name': bus.variant('s', 'message-new-instant') }),
    }
    const [id] = await bus.call(SERVER, 'Notify', 'susssasa{sv}i', [
      'Yorv',
      0,
      icon,
      title,
      text,
      click ? ['default', 'Open'] : [],
      hints,
      -1,
    ])
    if (click) clicks.set(id as number, click)
  }
}
