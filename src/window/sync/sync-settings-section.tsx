import type { SettingsPageProps } from '#core/registry/settings-pages.ts'
import { FOUNDATION_SYNC_ENABLED } from '#settings/build-flags.ts'
import { SyncSection } from './blob/settings/sync-section.tsx'
import { FoundationSyncPanel } from './screens/panel/foundation-sync-panel.tsx'
import { RecoveryReviews } from './screens/recovery-reviews.tsx'

/** The Sync category of Settings shows the screen of the engine that this build uses. */
export default function SyncSettingsSection({ onGoToAccount }: SettingsPageProps) {
  const Screen = FOUNDATION_SYNC_ENABLED ? FoundationSyncPanel : SyncSection
  return (
    <>
      <RecoveryReviews />
      <Screen onGoToAccount={onGoToAccount} />
    </>
  )
}
