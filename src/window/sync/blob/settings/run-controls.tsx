import { Lock, RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button } from '#core/ui/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { Busy } from '../../screens/notices.tsx'
import screen from '../../screens/screens.module.css'
import type { describeFailedResult } from './activity-texts.ts'
import type { GatedAction } from '../../screens/panel/vault-password-form.tsx'

const TICK_MS = 250

/** The seconds until a time of `performance.now()`, counted down. */
function useSecondsUntil(time: number): number {
  const [now, setNow] = useState(() => performance.now())
  useEffect(() => {
    if (time <= performance.now()) return
    const timer = setInterval(() => {
      setNow(performance.now())
      if (performance.now() >= time) clearInterval(timer)
    }, TICK_MS)
    return () => clearInterval(timer)
  }, [time])
  return Math.max(0, Math.ceil((time - now) / 1000))
}

interface RunControlsProps {
  failure: ReturnType<typeof describeFailedResult>
  gate(action: GatedAction): void
}

export function RunControls({ failure, gate }: RunControlsProps) {
  const store = syncSessionStore()
  const { session, syncing, activeRun, syncControlPending, isInterrupted, lastSyncAt } = store
  const cooldown = useSecondsUntil(store.manualPullCooldownUntil)
  const isLocked = !session?.vaultKey
  const isBlocked = syncing || syncControlPending || isInterrupted || cooldown > 0
  const isCanceling = activeRun?.state === 'cancel_requested'
  const syncText = cooldown > 0 ? `Sync available in ${cooldown}s` : (failure?.actionLabel ?? 'Sync now')

  return (
    <div className={screen.actions}>
      <Button
        kind="main"
        icon={syncing ? undefined : isLocked ? Lock : RefreshCw}
        disabled={isBlocked}
        onClick={() => gate({ intent: 'sync', run: async () => syncSessionStore.getState().manualPull() })}
      >
        {syncing ? <Busy>{failure?.actionLabel ?? 'Syncing...'}</Busy> : isLocked ? 'Unlock and sync' : syncText}
      </Button>
      {activeRun && (
        <Button disabled={isCanceling} onClick={() => void store.cancelSync()}>
          {isCanceling ? 'Canceling...' : 'Cancel sync'}
        </Button>
      )}
      {!activeRun && isInterrupted && (
        <Button
          disabled={syncControlPending || syncing}
          onClick={() => gate({ intent: 'sync', run: () => syncSessionStore.getState().resumeInterruptedSync() })}
        >
          Resume and reconcile
        </Button>
      )}
      {lastSyncAt !== null && !syncing && (
        <span className={screen.small}>Last sync: {new Date(lastSyncAt).toLocaleTimeString()}</span>
      )}
    </div>
  )
}

/** What the user should know of the run under way, or of one that was cut off. */
export function RunNotices() {
  const { activeRun, isInterrupted } = syncSessionStore()
  if (activeRun?.state === 'cancel_requested')
    return <p className={screen.about}>Cancel requested. Finishing the current operation before sync stops.</p>
  if (activeRun)
    return (
      activeRun.longRunning && (
        <p className={screen.about}>
          Sync is taking longer than usual, but it is still running. You can request cancellation.
        </p>
      )
    )
  if (!isInterrupted) return null
  return (
    <div className={screen.question}>
      <p>The previous sync was interrupted.</p>
      <p className={screen.about}>
        Review this folder, then resume to reconcile local and cloud state. Yorv will not restart it automatically.
      </p>
    </div>
  )
}
