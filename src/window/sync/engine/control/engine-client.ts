import { createSerialQueue, type SerialQueue } from '#shared/serial-queue.ts'
import type { BindingLease, ConnectionPreviewHandle, FoundationRuntime } from '../runtime/index.ts'
import { failureOf } from './failure-code.ts'
import { foundationSyncStore, type FoundationSyncStatus } from './foundation-sync-store.ts'
import type { EngineSession } from './foundation-sync-types.ts'

/** What the engine needs from the window. */
export interface EngineSurroundings {
  /** Loads the engine's code and opens the engine for the account. */
  openRuntime(): Promise<FoundationRuntime>
  /** Called after files of the vault were changed. Without `paths`, any file may have changed. */
  refresh(vaultPath: string, paths?: string[]): unknown
  /** Called after another device has kept two versions of a note, with the path of the second one. */
  copyKept(path: string): void
  /** Called after a pass, when nothing is left to do. */
  caughtUp(vaultPath: string): void
}

/** The state of the window's only engine: what is open, and when the next pass starts. */
export interface EngineClient {
  readonly surroundings: EngineSurroundings
  runtime: FoundationRuntime | null
  lease: BindingLease | null
  previewHandle: ConnectionPreviewHandle | null
  vaultPath: string
  /** Increases with each `bind`. Work that began before has no effect any more. */
  generation: number
  inTurn: SerialQueue
  lastBind: { session: EngineSession | null; serverOrigin: string; vaultPath: string | null } | null
  timer: ReturnType<typeof setTimeout> | undefined
  /** The time of the first event that asked for the planned pass. */
  plannedSince: number
  running: boolean
  /** Whether another pass has to follow the running one. */
  again: boolean
  failures: number
  /** Whether the last pass made progress but has more to do. The next one then starts at once. */
  hasMore: boolean
  /** Whether files were still being written. */
  settle: boolean
  /** Whether everything that is left has to wait for a later attempt. */
  waits: boolean
  /** The earliest time for the next pass, by `performance.now()`: the clock may be set back. */
  notBefore: number
  /** If set, this error stops all passes that the user didn't start. */
  haltCode: string | null
}

export const createEngineClient = (surroundings: EngineSurroundings): EngineClient => ({
  surroundings,
  runtime: null,
  lease: null,
  previewHandle: null,
  vaultPath: '',
  generation: 0,
  inTurn: createSerialQueue(),
  lastBind: null,
  timer: undefined,
  plannedSince: 0,
  running: false,
  again: false,
  failures: 0,
  hasMore: false,
  settle: false,
  waits: false,
  notBefore: 0,
  haltCode: null,
})

export const showStatus = (status: Partial<FoundationSyncStatus>) => foundationSyncStore.setState(status)

/** Returns a function that says whether the engine's state is still the one of this call. */
export function currency(client: EngineClient): () => boolean {
  const { generation, runtime, lease } = client
  return () => client.generation === generation && client.runtime === runtime && client.lease === lease
}

/** Runs work after all earlier work. Skips it if `bind` was called meanwhile. */
export function enqueue<Result>(client: EngineClient, work: () => Promise<Result>): Promise<Result | undefined> {
  const { generation } = client
  return client.inTurn(async () => {
    if (client.generation !== generation) return undefined
    try {
      return await work()
    } catch (error) {
      if (client.generation === generation) showStatus({ state: 'error', ...failureOf(error) })
      throw error
    }
  })
}

export function cancelWake(client: EngineClient): void {
  clearTimeout(client.timer)
  client.timer = undefined
}

export async function closePreview(client: EngineClient): Promise<void> {
  const { previewHandle } = client
  client.previewHandle = null
  await previewHandle?.close()
}
