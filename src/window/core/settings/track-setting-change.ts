import type { SettingKey, SettingsMap } from '#shared/settings/index.ts'
import { setAnalyticsEnabled } from '../telemetry/analytics-service.ts'
import { trackEvent } from '../telemetry/track-event.ts'

/** Reports which settings are changed, never to what a key or text was set. */
export function trackSettingChange(key: SettingKey, value: unknown, previous: SettingsMap): void {
  try {
    if (key === 'privacy.analyticsEnabled') return setAnalyticsEnabled(value === true)
    trackEvent('setting_changed', { setting_key: key })
    if (key === 'appearance.appTheme') trackEvent('app_theme_changed', { theme: String(value) })
    if (key.startsWith('ai.') && key.endsWith('.apiKey') && value) {
      const provider = key.split('.')[1]
      trackEvent('byok_api_key_configured', { provider })
      trackEvent('ai_byok_key_configured', { provider })
    }
    const wasManaged = previous['ai.useManagedAI'] === true
    const provider = previous['ai.provider'] || 'gemini'
    const from = wasManaged ? 'managed' : provider
    const switchTo = (to: unknown) => {
      if (from !== to) trackEvent('ai_provider_switched', { from, to })
    }
    if (key === 'ai.provider') switchTo(wasManaged ? 'managed' : value)
    if (key === 'ai.useManagedAI') {
      switchTo(value === true ? 'managed' : provider)
      trackEvent('managed_ai_toggled', { enabled: value === true, source: 'settings' })
    }
  } catch (error) {
    console.error('[Settings] Analytics error:', error)
  }
}
