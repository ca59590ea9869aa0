import { APP_VERSION } from '#core/app-version.ts'
import { RELEASE_NOTES } from '#core/release-notes.ts'
import { settingsService } from '#core/settings/index.ts'

/** Shows the release notes once for each version that has some. */
export const isWhatsNewDue = (lastSeen: string): boolean =>
  lastSeen !== APP_VERSION && RELEASE_NOTES.some(({ version }) => version === APP_VERSION)

export const markWhatsNewSeen = (): void => settingsService.setSetting('advanced.lastSeenWhatsNew', APP_VERSION)
