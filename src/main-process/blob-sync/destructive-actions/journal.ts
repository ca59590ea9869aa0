import { z } from 'zod'
import { DESTRUCTIVE_PHASES, type DestructivePhase, phaseReached } from '#shared/sync/service/index.ts'
import { nonEmptyStringSchema } from '../../channels/index.ts'

export const DESTRUCTIVE_ACTION_JOURNAL_KEY = 'sync.destructive_action_journal'

const phases = Object.keys(DESTRUCTIVE_PHASES) as [DestructivePhase, ...DestructivePhase[]]

const journalSchema = z
  .object({
    /** Account deletions of version 1 don't know their service yet. */
    version: z.union([z.literal(1), z.literal(2)]),
    operationId: nonEmptyStringSchema,
    kind: z.enum(['remote_vault_delete', 'account_delete']),
    scopeFingerprint: z.string().regex(/^[0-9a-f]{64}$/),
    phase: z.enum(phases),
    startedAt: z.number(),
    updatedAt: z.number(),
    remoteVaultId: nonEmptyStringSchema.optional(),
    workerUrl: nonEmptyStringSchema.optional(),
  })
  .refine(({ version, kind, remoteVaultId, workerUrl }) =>
    kind === 'remote_vault_delete' ? version === 1 && remoteVaultId : version === 1 || workerUrl,
  )

export type DestructiveActionJournal = z.output<typeof journalSchema>

export interface JournalPreferences {
  getPreference(key: string): string | null
  setPreference(key: string, value: string): Promise<void>
}

/** Whether an action that stands there keeps sync from running. It doesn't while only its user could finish it. */
export const blocksSync = ({ phase }: DestructiveActionJournal) =>
  phase !== 'remote_operation_unknown' && phase !== 'remote_reauthentication_required'

/** Notes each step of a deletion before it is taken. What can't be read is kept, and stops everything. */
export function openDestructiveActionJournal(preferences: JournalPreferences, now: () => number) {
  let pending: DestructiveActionJournal | null = null
  let isCorrupt = false
  const stored = preferences.getPreference(DESTRUCTIVE_ACTION_JOURNAL_KEY)
  if (stored) {
    try {
      pending = journalSchema.parse(JSON.parse(stored))
    } catch {
      isCorrupt = true
    }
  }

  async function write(journal: DestructiveActionJournal | null): Promise<void> {
    await preferences.setPreference(DESTRUCTIVE_ACTION_JOURNAL_KEY, journal ? JSON.stringify(journal) : '')
    pending = journal
  }
  const change = (fields: Partial<DestructiveActionJournal>) => write({ ...pending!, ...fields, updatedAt: now() })

  return {
    isCorrupt,
    pending: () => pending,
    hasReached: (phase: DestructivePhase) => pending !== null && phaseReached(pending.phase, phase),
    begin: (journal: Omit<DestructiveActionJournal, 'phase' | 'startedAt' | 'updatedAt'>) =>
      write({ ...journal, phase: 'prepared', startedAt: now(), updatedAt: now() }),
    change,
    moveTo: (phase: DestructivePhase) => change({ phase }),
    clear: () => write(null),
  }
}
