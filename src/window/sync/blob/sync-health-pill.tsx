import {
  Check,
  Clock,
  CloudOff,
  type LucideIcon,
  PauseCircle,
  RefreshCw,
  TriangleAlert,
  Unplug,
  WifiOff,
} from 'lucide-react'
import { useEffect, useState } from 'react'
import { Icon } from '#core/ui/index.ts'
import { SYNC_ENABLED } from '#settings/build-flags.ts'
import { syncSessionStore } from '../account/index.ts'
import badge from '../screens/badge.module.css'
import { formatSyncAge } from '../engine/control/sync-texts.ts'
import type { SyncStatus, SyncStatusState } from './status/sync-status.ts'

const AGE_MS = 30_000

const LOOKS: Record<SyncStatusState, { icon: LucideIcon; look?: string }> = {
  syncing: { icon: RefreshCw, look: badge.syncing },
  canceling: { icon: RefreshCw, look: `${badge.syncing} ${badge.warning}` },
  paused: { icon: PauseCircle },
  blocked: { icon: TriangleAlert, look: badge.danger },
  error: { icon: TriangleAlert, look: badge.danger },
  offline: { icon: WifiOff },
  degraded: { icon: TriangleAlert, look: badge.warning },
  pending: { icon: Clock, look: badge.warning },
  synced: { icon: Check, look: badge.synced },
}

function labelOf({ state, label, lastSuccessfulAt }: SyncStatus, now: number): string {
  if (lastSuccessfulAt === null) return label
  const age = formatSyncAge(lastSuccessfulAt, Math.max(now, lastSuccessfulAt))
  if (state === 'synced') return `Synced ${age}`
  return state === 'offline' ? `Offline - last synced ${age}` : label
}

/** The state of the blob engine. A click leads to what resolves it. */
export function SyncHealthPill() {
  const store = syncSessionStore()
  const status = store.getSyncHealth()
  const { state, reason, resolutionTarget: target, lastSuccessfulAt } = status
  const [now, setNow] = useState(Date.now)

  useEffect(() => {
    if (lastSuccessfulAt === null) return
    const timer = setInterval(() => setNow(Date.now()), AGE_MS)
    return () => clearInterval(timer)
  }, [lastSuccessfulAt])

  if (!SYNC_ENABLED || store.authStatus !== 'logged_in') return null

  const { icon, look = '' } = LOOKS[state]
  const isConnected = Object.keys(store.vaultConnections).length > 0
  return (
    <button
      type="button"
      className={`${badge.badge} ${look}`}
      data-testid="sync-health-pill"
      data-tip={target ? `Review ${target.replace('-', ' ')}` : 'Sync is up to date'}
      onClick={() => (reason === 'realtime_unavailable' ? store.manualPull() : store.openSyncResolution(target))}
    >
      <Icon of={!isConnected ? Unplug : reason === 'realtime_unavailable' ? CloudOff : icon} />
      {labelOf(status, now)}
    </button>
  )
}
