import { Button } from '#core/ui/index.ts'
import { foundationSync } from '../../engine/control/foundation-sync.ts'
import { foundationSyncStore } from '../../engine/control/foundation-sync-store.ts'
import { SKIP_REASON_TEXTS } from '../../engine/control/sync-texts.ts'
import type { SkippedEntries } from '../../engine/passes/results.ts'
import styles from '../screens.module.css'
import type { Act } from './use-panel-actions.ts'

export function ConnectedFolder({ isBusy, act }: { isBusy: boolean; act: Act }) {
  const isPaused = foundationSyncStore((state) => state.state === 'paused')
  const conflicts = foundationSyncStore((state) => state.conflicts)
  const isBlocked = isBusy || isPaused
  return (
    <div className={styles.actions}>
      <Button kind="main" disabled={isBlocked} onClick={() => void act(() => foundationSync.syncNow())}>
        Sync now
      </Button>
      <Button onClick={() => void act(() => foundationSync.pause(!isPaused))}>
        {isPaused ? 'Resume sync' : 'Pause sync'}
      </Button>
      <Button disabled={isBlocked} onClick={() => void act(() => foundationSync.review())}>
        Conflict Center{conflicts > 0 && ` (${conflicts})`}
      </Button>
    </div>
  )
}

export function SkippedFiles({ skipped: { count, examples } }: { skipped: SkippedEntries }) {
  return (
    <section className={styles.group} data-testid="foundation-skipped">
      <p className={styles.about}>
        {count === 1
          ? '1 item stays on this device and is not synced.'
          : `${count} items stay on this device and are not synced.`}{' '}
        Everything else syncs normally.
      </p>
      <ul className={styles.paths}>
        {examples.map(({ path, reason }, index) => (
          <li key={`${index} ${path}`}>
            {path}: {SKIP_REASON_TEXTS[reason]}
          </li>
        ))}
      </ul>
    </section>
  )
}
