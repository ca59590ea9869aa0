import { join } from 'node:path'
import type { Desktop } from '#desktop'
import type { ChannelRegistry } from '../channels/index.ts'
import type { GetSetting } from '../settings/index.ts'
import { createAttributionStore, redeemAttributionHandoff } from './attribution.ts'
import { createCrashReports } from './crash-reports.ts'
import { createLaunchLog } from './launch-log.ts'
import { serviceAddresses } from '../service-addresses.ts'
import { createTelemetryId, createUsagePing, createUsagePingScheduler } from './usage-ping.ts'

interface Given {
  channels: ChannelRegistry
  desktop: Desktop
  getSetting: GetSetting
  dataFolder: string
  platformDataFolder: string
  version: string
  packaged: boolean
  /** How the main window looks now. */
  isDark(): Promise<boolean>
}

/** What the makers learn of the program, as far as the user allows it, and what only this machine keeps. */
export function createTelemetrySubject(given: Given) {
  const { channels, desktop, getSetting, dataFolder, version, packaged } = given
  const addresses = serviceAddresses()
  const getTelemetryId = createTelemetryId(join(dataFolder, '.telemetry-id'))
  const crashReports = createCrashReports({
    endpoint: addresses.crashReports,
    getContext: () => ({
      version,
      environment: packaged ? 'production' : 'development',
      os: process.platform,
      architecture: process.arch,
      telemetryId: packaged && getSetting('privacy.telemetryEnabled', true) ? getTelemetryId() : undefined,
    }),
  })
  const usagePing = createUsagePingScheduler(
    createUsagePing({ endpoint: addresses.telemetry, version, getSetting, getTelemetryId, isDark: given.isDark }),
  )
  const attribution = createAttributionStore({
    storagePath: join(given.platformDataFolder, 'acquisition-attribution.json'),
    redeem: redeemAttributionHandoff(addresses.attribution),
  })
  channels.handle('get-acquisition-context', attribution.getContext)
  channels.handle('mark-acquisition-first-open-emitted', (_page, eventId) => attribution.markFirstOpenEmitted(eventId))

  return {
    crashReports,
    usagePing,
    attribution,
    launchLog: createLaunchLog({ folder: dataFolder, version, packaged }),
    start: {
      'usage ping'() {
        usagePing.start()
        desktop.onResume(usagePing.onActivity)
      },
    },
    stop: { 'usage ping': usagePing.stop },
  }
}
