import { Activity, Check, RefreshCw, TriangleAlert } from 'lucide-react'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { Icon } from '#core/ui/index.ts'
import { foundationSyncStore, type FoundationSyncStatus } from '../engine/control/foundation-sync-store.ts'
import { syncBadgeLine } from '../engine/control/sync-texts.ts'
import styles from './badge.module.css'

function lookOf({ state, error, conflicts }: FoundationSyncStatus) {
  if (state === 'syncing') return { icon: Activity, look: styles.syncing }
  if (conflicts > 0 || error) return { icon: TriangleAlert, look: styles.warning }
  if (state === 'synced') return { icon: Check, look: styles.synced }
  return { icon: RefreshCw, look: '' }
}

export function FoundationSyncBadge() {
  const status = foundationSyncStore()
  if (status.state === 'signed_out') return null
  const { icon, look } = lookOf(status)
  return (
    <button
      type="button"
      className={`${styles.badge} ${look}`}
      data-testid="foundation-sync-badge"
      onClick={() => sendWindowEvent('open-sync-settings')}
    >
      <Icon of={icon} />
      {syncBadgeLine(status)}
    </button>
  )
}
