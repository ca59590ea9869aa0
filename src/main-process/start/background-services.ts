import { join } from 'node:path'
import { createActionContext, createScheduler } from '../automations/index.ts'
import { getTransactionScope } from '../database/index.ts'
import { createDigestService } from '../digest/index.ts'
import { createNotices } from '../notices/index.ts'
import { createSettingsSync } from '../settings/index.ts'
import { createAttributionStore, redeemAttributionHandoff } from '../telemetry/attribution.ts'
import { createUsagePing, createUsagePingScheduler } from '../telemetry/usage-ping.ts'
import type { Context } from './context.ts'
import type { ServiceAddresses } from './service-addresses.ts'

interface Given extends Pick<
  Context,
  | 'desktop'
  | 'windows'
  | 'pages'
  | 'index'
  | 'indexing'
  | 'settings'
  | 'translate'
  | 'version'
  | 'platformDataFolder'
  | 'getVaultPath'
> {
  addresses: ServiceAddresses
  getTelemetryId(): string
  getRemoteVaultId(): string | null
}

const PREFERS_DARK = "matchMedia('(prefers-color-scheme: dark)').matches"

/** What goes on beside the windows, without being asked. */
export function createBackgroundServices(given: Given) {
  const { desktop, windows, pages, index, indexing, settings, version, getVaultPath, addresses } = given
  const { getSetting } = settings
  const { getPreference, setPreference } = index
  const query = indexing.longRead

  const digest = createDigestService({ query, desktop, windows, getPreference, setPreference: index.storePreference })
  const notices = createNotices({ ...given, query, getSetting, checkWeeklyDigest: digest.checkWeeklyDigest })
  const scheduler = createScheduler()
  scheduler.setActionContext(
    createActionContext({
      index,
      query,
      getVaultPath,
      getSetting,
      indexNoteContent: indexing.indexNoteContent,
      generateWeeklyDigest: digest.generateWeeklyDigest,
      sendNotification: notices.sendDesktopNotification,
    }),
  )
  const ping = createUsagePing({
    endpoint: addresses.telemetry,
    version,
    getSetting,
    getTelemetryId: given.getTelemetryId,
    isDark: async () => (await windows.getMainWindow()?.evaluate(PREFERS_DARK)) === true,
  })

  return {
    digest,
    notices,
    scheduler,
    usagePing: createUsagePingScheduler(ping),
    attribution: createAttributionStore({
      storagePath: join(given.platformDataFolder, 'acquisition-attribution.json'),
      redeem: redeemAttributionHandoff(addresses.attribution),
    }),
    settingsSync: createSettingsSync({
      settings,
      connection: index.getDb(),
      scope: getTransactionScope(index.getDb()),
      getPreference,
      setPreference,
      getRemoteVaultId: given.getRemoteVaultId,
      // There is no tool server yet whose settings could have changed.
      configureToolServer() {},
      announceQueued: () => pages.broadcast('state-sync-queued'),
    }),
  }
}

export type BackgroundServices = ReturnType<typeof createBackgroundServices>
