import { z } from 'zod'
import { createSerialQueue } from '#shared/serial-queue.ts'
import {
  isActiveRunState,
  SYNC_RUN_PHASES,
  SYNC_RUN_TRIGGERS,
  type SyncRunSnapshot,
} from '#shared/sync/service/index.ts'
import { nonEmptyStringSchema } from '../../channels/index.ts'
import { bindingFingerprint } from '../binding-identity.ts'
import type { SyncPreferences } from './preferences.ts'

const RUN_MARKER_KEY = 'sync.active_run_marker'

const time = z.int().nonnegative()
const phaseSchema = z.enum([...SYNC_RUN_PHASES, 'post-processing'])

const markerSchema = z
  .object({
    version: z.literal(1),
    runId: nonEmptyStringSchema,
    bindingFingerprint: nonEmptyStringSchema,
    endpointKind: z.enum(['active', 'provisional']),
    setupId: nonEmptyStringSchema.optional(),
    trigger: z.enum(SYNC_RUN_TRIGGERS),
    state: z.enum(['running', 'cancel_requested', 'interrupted']),
    phase: phaseSchema.optional(),
    startedAt: time,
    updatedAt: time,
  })
  .refine((marker) => (marker.endpointKind === 'provisional') === Boolean(marker.setupId))

export type SyncRunMarker = z.output<typeof markerSchema>

export type RunMarkerStore = ReturnType<typeof createRunMarkerStore>

const identityOf = ({ state: _state, phase: _phase, updatedAt: _updatedAt, ...identity }: SyncRunMarker) =>
  JSON.stringify(markerSchema.parse({ ...identity, state: 'running', updatedAt: identity.startedAt }))

function markerOf(run: SyncRunSnapshot): SyncRunMarker {
  const { connection } = run
  const phase = phaseSchema.safeParse(run.phase).data
  return markerSchema.parse({
    version: 1,
    runId: run.runId,
    bindingFingerprint: bindingFingerprint(run),
    endpointKind: connection.kind,
    ...(connection.kind === 'provisional' && { setupId: connection.setupId }),
    trigger: run.trigger,
    state: run.state === 'cancel_requested' ? 'cancel_requested' : 'running',
    ...(phase && { phase }),
    startedAt: run.startedAt,
    updatedAt: run.updatedAt,
  })
}

/**
 * Notes the run in progress before it changes anything. A note that a crash or a failed recovery leaves keeps other
 * runs out until the interrupted one is settled.
 */
export function createRunMarkerStore({ getPreference, setPreference }: SyncPreferences, now: () => number = Date.now) {
  /** Progress comes with every file, and is no reason to write. */
  let lastRecorded = ''

  /** Returns undefined if there is no marker, and null if it can't be read. */
  function stored(): SyncRunMarker | null | undefined {
    const text = getPreference(RUN_MARKER_KEY)
    if (!text) return undefined
    try {
      return markerSchema.parse(JSON.parse(text))
    } catch {
      return null
    }
  }
  const write = (marker: SyncRunMarker | null) => setPreference(RUN_MARKER_KEY, marker ? JSON.stringify(marker) : '')

  /** Writes take their time; a caller that has read before one must not undo it. */
  const inTurn = createSerialQueue()

  let interrupted = stored() ?? null
  if (interrupted && interrupted.state !== 'interrupted') {
    const marker: SyncRunMarker = { ...interrupted, state: 'interrupted', updatedAt: now() }
    interrupted = marker
    inTurn(() => write(marker)).catch((error) => console.error('[sync] failed to persist run recovery marker', error))
  }
  const forget = (runId: string) => {
    if (interrupted?.runId === runId) interrupted = null
  }

  async function recordEnded(run: SyncRunSnapshot): Promise<void> {
    const marker = stored()
    const needsRecovery = run.result?.ok === false && run.result.error.code === 'recovery_required'
    if (!needsRecovery) {
      forget(run.runId)
      if (marker?.runId === run.runId) await write(null)
    } else if (marker?.runId === run.runId) {
      interrupted = { ...marker, state: 'interrupted', updatedAt: run.updatedAt }
      await write(interrupted)
    }
  }

  return {
    /** Throws unless the marker is stored for certain. */
    persistPrerequisite: (run: SyncRunSnapshot): Promise<void> =>
      inTurn(async () => {
        if (!isActiveRunState(run.state)) throw new Error('sync_run_marker_not_active')
        const marker = markerOf(run)
        const earlier = stored()
        if (earlier === null) throw new Error('sync_run_marker_corrupt')
        if (earlier && identityOf(earlier) !== identityOf(marker)) throw new Error('sync_run_marker_identity_mismatch')
        await write(marker)
        if (JSON.stringify(stored()) !== JSON.stringify(marker)) throw new Error('sync_run_marker_not_durable')
        interrupted = null
      }),

    clearPrerequisite: (runId: string): Promise<void> =>
      inTurn(async () => {
        const marker = stored()
        if (marker === null) throw new Error('sync_run_marker_corrupt')
        if (marker && marker.runId !== runId) throw new Error('sync_run_marker_identity_mismatch')
        await write(null)
        if (stored() !== undefined) throw new Error('sync_run_marker_cleanup_failed')
        forget(runId)
      }),

    /** Follows the run whose marker is stored; it never creates one. */
    async record(run: SyncRunSnapshot): Promise<void> {
      if (!isActiveRunState(run.state)) return inTurn(() => recordEnded(run))
      const news = `${run.runId} ${run.state} ${run.phase}`
      if (news === lastRecorded) return
      lastRecorded = news
      await inTurn(async () => {
        const earlier = stored()
        const marker = markerOf(run)
        if (!earlier || earlier.state === 'interrupted' || identityOf(earlier) !== identityOf(marker)) return
        await write(marker)
      })
    },

    interruptedMarker: (): SyncRunMarker | null => interrupted && { ...interrupted },
    hasUnverifiedMarkerEvidence: (): boolean => stored() === null,

    clearInterruptedRun: (runId: string): Promise<void> =>
      inTurn(async () => {
        if (interrupted?.runId !== runId) return
        await write(null)
        interrupted = null
      }),
  }
}
