import { createSerialQueue, type SerialQueue } from '#shared/serial-queue.ts'
import type { BindingLease, ConnectionPreviewHandle, FoundationRuntime } from '../runtime/index.ts'
import { failureOf } from './failure-code.ts'
import { foundationSyncStore, type FoundationSyncStatus } from './foundation-sync-store.ts'
import type { EngineSession } from './foundation-sync-types.ts'

/** What the controller needs of the window. */
export interface EngineSurroundings {
  /** Opens the engine for the account; loads its code first. */
  openRuntime(): Promise<FoundationRuntime>
  /** Called when files of the vault were changed; without paths, any may have been. */
  refresh(vaultPath: string, paths?: string[]): unknown
  /** Called after a pass that left nothing to do. */
  caughtUp(vaultPath: string): void
}

/** The one engine of the window: what it has open, and when it works next. */
export interface EngineClient {
  readonly surroundings: EngineSurroundings
  runtime: FoundationRuntime | null
  lease: BindingLease | null
  previewHandle: ConnectionPreviewHandle | null
  vaultPath: string
  /** Grows with every `bind`; work of an older one has no effect. */
  generation: number
  inTurn: SerialQueue
  lastBind: { session: EngineSession | null; serverOrigin: string; vaultPath: string | null } | null
  timer: ReturnType<typeof setTimeout> | undefined
  /** When the first event of the planned pass came. */
  plannedSince: number
  running: boolean
  /** Another pass is wanted after the running one. */
  again: boolean
  failures: number
  /** The last pass got on, but not to the end; the next one starts at once. */
  hasMore: boolean
  /** Files were still being written. */
  settle: boolean
  /** Nothing is left but what is tried again later. */
  waits: boolean
  /** No pass starts before this time. */
  notBefore: number
  /** Stops all passes that the user didn't ask for. */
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

/** Whether nothing was bound, opened or closed since. */
export function currency(client: EngineClient): () => boolean {
  const { generation, runtime, lease } = client
  return () => client.generation === generation && client.runtime === runtime && client.lease === lease
}

/** Runs work after all that was asked for before. Work asked for before the latest `bind` is left out. */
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
