import { z } from 'zod'
import type { ConnectionCompletion } from '#shared/sync/service/index.ts'
import { nonEmptyStringSchema } from '../../channels/index.ts'
import { isValidBindingEndpoint } from '../binding-identity.ts'
import { completionCountsSchema } from './convergence.ts'
import type { ConnectionSetupRecord } from './types.ts'

export const LAST_CONNECTION_COMPLETION_KEY = 'sync.last_connection_completion'

const completionSchema = z
  .object({
    state: z.literal('activated'),
    setupId: nonEmptyStringSchema,
    localPath: z.string(),
    remoteVaultId: nonEmptyStringSchema,
    counts: completionCountsSchema,
    message: z.literal('Sync is now on'),
  })
  .refine(isValidBindingEndpoint)

interface Preferences {
  getPreference(key: string): string | null
  setPreference(key: string, value: string): Promise<void>
}

/** Keeps the news that a folder is connected until the user has seen it. */
export const createCompletionStore = ({ getPreference, setPreference }: Preferences) => ({
  read(): ConnectionCompletion | null {
    try {
      const stored = getPreference(LAST_CONNECTION_COMPLETION_KEY)
      return stored ? (completionSchema.safeParse(JSON.parse(stored)).data ?? null) : null
    } catch {
      return null
    }
  },

  async persist({ id, localPath, remoteVaultId, completionCounts }: ConnectionSetupRecord): Promise<void> {
    if (!completionCounts) throw new Error('initial sync completion counts are unavailable')
    const completion: ConnectionCompletion = {
      state: 'activated',
      setupId: id,
      localPath,
      remoteVaultId,
      counts: completionCounts,
      message: 'Sync is now on',
    }
    await setPreference(LAST_CONNECTION_COMPLETION_KEY, JSON.stringify(completion))
  },

  clear: () => setPreference(LAST_CONNECTION_COMPLETION_KEY, ''),
})
