import { findAppBridge } from '#core/runtime/bridge.ts'
import { trackEvent } from '#core/telemetry/index.ts'

interface Answer {
  success?: boolean
  accountEmail?: string
  error?: string
}

const report = (event: string, properties: object = {}) =>
  void trackEvent(`calendar_connect_${event}`, { provider: 'google', source: 'onboarding', ...properties })

/** Signs in to the calendar in the browser; false when that came to nothing. */
export async function connectCalendar(connect = () => findAppBridge()?.calendarConnect?.()): Promise<boolean> {
  report('started')
  try {
    const answer = (await connect()) as Answer | null | undefined
    if (answer?.success) {
      report('completed', { account_domain: answer.accountEmail?.split('@').at(-1) || 'unknown' })
      return true
    }
    report('failed', { reason: answer?.error || 'unknown' })
  } catch (error) {
    report('failed', { reason: String(error) || 'unknown' })
  }
  return false
}
