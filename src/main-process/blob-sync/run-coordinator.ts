import { randomUUID } from 'node:crypto'
import {
  isActiveRunState,
  type BindingEndpoint,
  type BindingLeaseToken,
  type SyncBindingLease,
  type SyncCancelResult,
  type SyncRunConnection,
  type SyncRunError,
  type SyncRunProgress,
  type SyncRunResult,
  type SyncRunSnapshot,
  type SyncRunTrigger,
  type SyncStartResult,
} from '#shared/sync/service/index.ts'

const LONG_RUNNING_RUN_MS = 5 * 60_000
const CANCELED: SyncRunError = { code: 'canceled', message: 'Sync canceled.' }

export interface RunExecutionContext {
  bindingLease: BindingLeaseToken
  runId: string
  signal: AbortSignal
  phaseChanged(phase: string): void
  progressChanged(progress: SyncRunProgress): void
}

export interface SyncRunRequest extends BindingEndpoint {
  trigger: SyncRunTrigger
  connection?: SyncRunConnection
  beforeExecute?(snapshot: SyncRunSnapshot, lease: BindingLeaseToken): Promise<void>
  execute(context: RunExecutionContext): Promise<SyncRunResult>
}

/** Held by what must not meet a run, such as the deletion of an account. */
export interface ExclusiveLease {
  leaseId: string
  kind: string
}

export interface RunCoordinatorOptions {
  onChanged?(snapshot: SyncRunSnapshot): void
  errorForException(error: unknown): SyncRunError
  bindingCoordinator: Pick<SyncBindingLease, 'runExclusive'>
}

export type SyncRunCoordinator = ReturnType<typeof createSyncRunCoordinator>

const isBusy = (message: string, active?: SyncRunSnapshot): SyncStartResult => ({
  ok: false,
  code: 'endpoint_busy',
  message,
  ...(active && { activeRun: active }),
})

/** Lets one run of the blob engine work at a time, for all vaults together, and reports its progress. */
export function createSyncRunCoordinator({
  onChanged = () => {},
  errorForException,
  bindingCoordinator,
}: RunCoordinatorOptions) {
  let active: { abort: AbortController; timer: NodeJS.Timeout } | null = null
  /** The state of the active run, or of the last one if none is active. */
  let latest: SyncRunSnapshot | null = null
  let exclusive: ExclusiveLease | null = null
  const waiting = new Map<string, ((final: SyncRunSnapshot) => void)[]>()

  const copy = () => structuredClone(latest!)
  const isActive = (runId: string) => active !== null && latest?.runId === runId && isActiveRunState(latest.state)

  function update(change: Partial<SyncRunSnapshot>): void {
    latest = { ...latest!, ...change, updatedAt: Date.now() }
    onChanged(copy())
  }
  const updateActive = (runId: string, change: Partial<SyncRunSnapshot>) => {
    if (isActive(runId)) update(change)
  }

  function finish(runId: string, result: SyncRunResult): void {
    if (!active || latest?.runId !== runId) return
    clearTimeout(active.timer)
    active = null
    const canceled = !result.ok && result.error.code === 'canceled'
    const ended = result.ok ? 'succeeded' : 'failed'
    update({
      state: canceled ? 'canceled' : ended,
      result: canceled ? { ok: false, error: CANCELED } : result,
      completedAt: Date.now(),
    })
    const callers = waiting.get(runId) ?? []
    waiting.delete(runId)
    for (const wake of callers) wake(copy())
  }

  function execute(request: SyncRunRequest, snapshot: SyncRunSnapshot, signal: AbortSignal): Promise<SyncRunResult> {
    const { runId, localPath, remoteVaultId } = snapshot
    return bindingCoordinator.runExclusive({ localVaultPath: localPath, remoteVaultId }, async (bindingLease) => {
      signal.throwIfAborted()
      await request.beforeExecute?.(snapshot, bindingLease)
      return request.execute({
        bindingLease,
        runId,
        signal,
        phaseChanged: (phase) => updateActive(runId, { phase }),
        progressChanged: (progress) => updateActive(runId, { progress: { ...progress } }),
      })
    })
  }

  function status(runId?: string): SyncRunSnapshot | null {
    return latest && (runId === undefined || latest.runId === runId) ? copy() : null
  }

  return {
    status,

    /** Returns at once; the run goes on. */
    start(request: SyncRunRequest): SyncStartResult {
      const running = active ? copy() : undefined
      if (exclusive) {
        return isBusy('Sync is temporarily unavailable while account or cloud-vault cleanup finishes.', running)
      }
      const { localPath, remoteVaultId, trigger, connection = { kind: 'active' } } = request
      if (running) {
        if (running.localPath === localPath && running.remoteVaultId === remoteVaultId)
          return { ok: true, disposition: 'joined', run: running }
        return isBusy(
          'Another vault is currently syncing. Wait for it to finish or cancel it before switching vaults.',
          running,
        )
      }
      const runId = randomUUID()
      const abort = new AbortController()
      const timer = setTimeout(() => updateActive(runId, { longRunning: true }), LONG_RUNNING_RUN_MS)
      timer.unref()
      active = { abort, timer }
      const startedAt = Date.now()
      latest = {
        runId,
        localPath,
        remoteVaultId,
        trigger,
        state: 'running',
        startedAt,
        updatedAt: startedAt,
        longRunning: false,
        connection: { ...connection },
      }
      const started = copy()
      onChanged(copy())
      void execute(request, copy(), abort.signal).then(
        (result) => finish(runId, result),
        (error: unknown) => finish(runId, { ok: false, error: errorForException(error) }),
      )
      return { ok: true, disposition: 'started', run: started }
    },

    cancel(runId: string): SyncCancelResult {
      if (latest?.runId !== runId)
        return { ok: false, code: 'run_not_found', message: 'That sync run is no longer available.' }
      if (!active) return { ok: true, disposition: 'already_terminal', run: copy() }
      if (latest.state === 'cancel_requested') return { ok: true, disposition: 'already_requested', run: copy() }
      update({ state: 'cancel_requested', cancelRequestedAt: Date.now() })
      active.abort.abort(new Error('sync canceled'))
      return { ok: true, disposition: 'cancel_requested', run: copy() }
    },

    waitForTerminal(runId: string): Promise<SyncRunSnapshot | null> {
      if (!isActive(runId)) return Promise.resolve(status(runId))
      return new Promise((resolve) => waiting.set(runId, [...(waiting.get(runId) ?? []), resolve]))
    },

    /** Keeps new runs out. The active one is its holder's to cancel. */
    acquireExclusiveLease(lease: ExclusiveLease): boolean {
      exclusive ??= { ...lease }
      return exclusive.leaseId === lease.leaseId
    },
    releaseExclusiveLease(leaseId: string): boolean {
      if (exclusive?.leaseId !== leaseId) return false
      exclusive = null
      return true
    },
    exclusiveLeaseStatus: (): ExclusiveLease | null => exclusive && { ...exclusive },
  }
}
