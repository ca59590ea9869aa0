import type { AppBridge } from '#shared/channels/index.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { trackEvent } from './track-event.ts'
import type { AcquisitionContext } from './acquisition.ts'
import { analyticsService, type AnalyticsService } from './analytics-service.ts'

export interface AnalyticsPort {
  /** Left by an installer that replaced another version. */
  getSquirrelRedirect(): Promise<{ from: string; to: string } | null>
  getAcquisitionContext(): Promise<AcquisitionContext>
  markAcquisitionFirstOpenEmitted(eventId: string): Promise<unknown>
  onAITelemetry: AppBridge['onAITelemetry']
}

const getAnalyticsPort = (): AnalyticsPort =>
  getPlatformPort<AnalyticsPort>('analytics') ?? {
    getSquirrelRedirect: async () =>
      ((await findAppBridge()?.getSquirrelRedirect?.()) as { from: string; to: string } | undefined) ?? null,
    async getAcquisitionContext() {
      const getContext = findAppBridge()?.getAcquisitionContext
      if (!getContext) throw new Error('Acquisition context unavailable')
      return (await getContext()) as AcquisitionContext
    },
    markAcquisitionFirstOpenEmitted: async (eventId) =>
      (await findAppBridge()?.markAcquisitionFirstOpenEmitted?.(eventId)) ?? false,
    onAITelemetry: (listener) => findAppBridge()?.onAITelemetry?.(listener) ?? (() => {}),
  }

export interface AnalyticsBootstrapOptions {
  getPort?(): AnalyticsPort
  service?: Pick<AnalyticsService, 'setAcquisitionContext' | 'initAnalytics'>
}

/** The window opens no later than this, whatever the main process does. */
const LONGEST_WAIT_MS = 2000

export function createAnalyticsBootstrap(options: AnalyticsBootstrapOptions = {}) {
  const { getPort = getAnalyticsPort, service = analyticsService } = options

  async function start(vaultNoteCount: number, getEnabled: () => boolean): Promise<void> {
    const port = getPort()
    const context = await port.getAcquisitionContext().catch(() => null)
    if (context) {
      service.setAcquisitionContext(context, (eventId) => {
        port.markAcquisitionFirstOpenEmitted(eventId).catch(() => {})
      })
    }
    service.initAnalytics(getEnabled(), vaultNoteCount)
    const redirect = await port.getSquirrelRedirect().catch(() => null)
    if (redirect) trackEvent('squirrel_version_redirect', { from_version: redirect.from, to_version: redirect.to })
  }

  return {
    /** Never fails: the rest of the start waits for it. */
    async init(enabled: boolean, vaultNoteCount: number, getEnabled = () => enabled): Promise<void> {
      let timer: ReturnType<typeof setTimeout> | undefined
      const enough = new Promise<void>((resolve) => (timer = setTimeout(resolve, LONGEST_WAIT_MS)))
      const work = start(vaultNoteCount, getEnabled).catch((error) =>
        console.error('[analyticsService] start failed:', error),
      )
      await Promise.race([work, enough])
      clearTimeout(timer)
    },
    track: trackEvent,
    onNativeAITelemetry: (listener: Parameters<AnalyticsPort['onAITelemetry']>[0]) => getPort().onAITelemetry(listener),
  }
}

export const analyticsBootstrap = createAnalyticsBootstrap()
