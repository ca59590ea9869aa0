import type { SettingsPageProps } from '#core/registry/settings-pages.ts'
import { FoundationSyncPanel } from './panel/foundation-sync-panel.tsx'

/** The Sync category of Settings shows the screen of the engine that this build uses. */
export default function SyncSettingsSection({ onGoToAccount }: SettingsPageProps) {
  return <FoundationSyncPanel onGoToAccount={onGoToAccount} />
}
