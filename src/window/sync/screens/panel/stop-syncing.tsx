import { useState } from 'react'
import { trackEvent } from '#core/telemetry/index.ts'
import { Button } from '#core/ui/index.ts'
import { foundationSync } from '../../engine/control/foundation-sync.ts'
import { foundationSyncStore } from '../../engine/control/foundation-sync-store.ts'
import styles from '../screens.module.css'
import type { Act } from './use-panel-actions.ts'

const conflictWarning = (count: number) =>
  ` ${count} unresolved conflict${count === 1 ? '' : 's'} will no longer be shown: this folder keeps its version and the cloud keeps the other.`

/** Asks first. Connections that can't be finished, and those left by another account, end the same way. */
export function StopSyncing({ isBusy, act }: { isBusy: boolean; act: Act }) {
  const conflicts = foundationSyncStore((state) => state.conflicts)
  const [isAsking, setAsking] = useState(false)

  async function stop() {
    await foundationSync.disconnect()
    setAsking(false)
    trackEvent('sync_folder_disconnected', { had_conflicts: conflicts > 0 })
  }

  if (!isAsking)
    return (
      <Button kind="plain" className={styles.stop} disabled={isBusy} onClick={() => setAsking(true)}>
        Stop syncing this folder
      </Button>
    )
  return (
    <section className={styles.question} data-testid="foundation-stop-sync">
      <p>
        Your notes stay in this folder and in the cloud vault. Changes made here from now on stay on this device.
        {conflicts > 0 && conflictWarning(conflicts)} You can connect this folder again later.
      </p>
      <div className={styles.actions}>
        <Button kind="danger" disabled={isBusy} onClick={() => void act(stop)}>
          Stop syncing
        </Button>
        <Button kind="plain" disabled={isBusy} onClick={() => setAsking(false)}>
          Keep syncing
        </Button>
      </div>
    </section>
  )
}
