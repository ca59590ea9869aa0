import { serviceAddresses } from '../service-addresses.ts'
import { createSecretSealer } from '../settings/index.ts'
import { registerCalendarChannels } from './calendar-channels.ts'
import { createCalendar } from './calendar/index.ts'
import { registerConnectorChannels } from './connector-channels.ts'
import type { Context } from './context.ts'
import { calendarSnapshotBlock, calendarSnapshotSource, createCalendarFiles } from './meetings/index.ts'
import { createServiceConnectors } from './service-connectors.ts'
import type { ConnectorHost } from './types.ts'

const TOKEN_PREFERENCES = [
  'integrations.googleCalendar.refreshToken',
  'integrations.gmail.refreshToken',
  'integrations.slack.accessToken',
  'integrations.jira.refreshToken',
]

/** The calendar, and the connectors whose tools the assistant calls. */
export function createConnectorsSubject(given: Context) {
  const { channels, desktop, index } = given
  const host: ConnectorHost = {
    ...createSecretSealer(desktop.keystore, 'Connectors', 'secret'),
    addresses: serviceAddresses(),
    getPreference: index.getPreference,
    setPreference: index.storePreference,
    openAddress: (url) => desktop.openAddress(url),
  }
  const calendar = createCalendar(host)
  const files = createCalendarFiles(given.dataFolder)
  const { connectors, tools } = createServiceConnectors(host)

  function hydrateConnections(): void {
    calendar.hydrateCalendarConnection()
    for (const connector of connectors.listConnectors()) {
      try {
        connector.hydrate()
      } catch (error) {
        console.error(`[Connectors] Hydrate failed for ${connector.id}:`, error)
      }
    }
  }
  async function restoreConnections(): Promise<void> {
    // Nothing waits for the keyring, which may first ask the user, unless it guards a token.
    if (!TOKEN_PREFERENCES.some((key) => index.getPreference(key))) return
    const unlocked = desktop.keystore.unlock({ isPatient: true })
    await desktop.keystore.ready
    hydrateConnections()
    // The user may take longer to unlock the keyring than the screens wait.
    if (!desktop.keystore.available()) void unlocked.then((isUnlocked) => isUnlocked && hydrateConnections())
  }
  const ready = restoreConnections()

  channels.handle('get-keychain-encryption-status', async () => {
    await desktop.keystore.ready
    return { available: desktop.keystore.available(), platform: process.platform }
  })
  registerCalendarChannels({ ...given, calendar, files, ready })
  registerConnectorChannels({ channels, host, connectors, tools, ready })

  return {
    tools,
    /** What a question about the calendar is given to read. */
    async readCalendar(question: string) {
      const snapshot = await files.readCalendarSnapshot()
      return { block: calendarSnapshotBlock(question, snapshot), source: calendarSnapshotSource(snapshot) }
    },
    stop: { 'events cache': files.finishWrites },
  }
}
