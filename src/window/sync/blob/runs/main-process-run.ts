import type { AppBridge } from '#shared/channels/index.ts'
import { isActiveRunState, type SyncRunSnapshot, type SyncRunStartRequest } from '#shared/sync/service/index.ts'
import { failureForError, failureOfRun, mapSyncSetupError, outcomeOfRun, type SyncRunOutcome } from './run-outcome.ts'

interface RunPort {
  startSyncRun: AppBridge['syncStartRun']
  getSyncRunStatus: AppBridge['syncGetRunStatus']
  /** Returns what ends it. */
  onSyncRunState(listener: Follow): () => void
}
type Follow = (snapshot: SyncRunSnapshot) => void

/** Null when the main process no longer knows of the run. There is no time limit: a first sync may take hours. */
function waitForSyncRunTerminal(
  port: Omit<RunPort, 'startSyncRun'>,
  runId: string,
  follow: Follow,
): Promise<SyncRunSnapshot | null> {
  return new Promise((resolve, reject) => {
    let isOver = false
    const end = (settle: () => void) => {
      if (isOver) return
      isOver = true
      unsubscribe()
      settle()
    }
    const take = (snapshot: SyncRunSnapshot) => {
      if (isOver || snapshot.runId !== runId) return
      follow(snapshot)
      if (!isActiveRunState(snapshot.state)) end(() => resolve(snapshot))
    }
    const unsubscribe = port.onSyncRunState(take)
    // The run may have ended before this listener was added.
    port.getSyncRunStatus(runId).then(
      (snapshot) => (snapshot ? take(snapshot) : end(() => resolve(null))),
      (error: unknown) => end(() => reject(error as Error)),
    )
  })
}

/** Has the main process sync, and reports every state of the run. Never rejects. */
export async function runInMainProcess(
  port: RunPort,
  request: SyncRunStartRequest,
  follow: Follow,
): Promise<SyncRunOutcome> {
  try {
    const started = await port.startSyncRun(request)
    if (!started.ok) return failureOfRun({ message: started.message, code: mapSyncSetupError(started.code) })
    follow(started.run)
    const ended = await waitForSyncRunTerminal(port, started.run.runId, follow)
    if (!ended?.result) return { ok: false, error: 'Sync ended without a result.' }
    return outcomeOfRun(ended.result, ended.state === 'canceled')
  } catch (error) {
    return failureForError(error)
  }
}
