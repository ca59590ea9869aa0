import type { SystemKeystore } from '#desktop'
import type { SyncSessionRecord } from '#shared/sync/service/index.ts'
import {
  clearSession,
  loadSession,
  saveSession,
  sessionStorage,
  SYNC_SESSION_PREFERENCE,
} from '../sync-host/session-store.ts'

interface Preferences {
  getPreference(key: string): string | null
  setPreference(key: string, value: string): Promise<void>
}

export type AccountSession = ReturnType<typeof createAccountSession>

/** The signed-in account: sealed in the preferences, or, without a keyring, known until Yorv ends. */
export function createAccountSession(keystore: SystemKeystore, preferences: Preferences) {
  const storage = sessionStorage(keystore, preferences)
  let current: Omit<SyncSessionRecord, 'savedAt'> | null = null

  const isStored = () => Boolean(preferences.getPreference(SYNC_SESSION_PREFERENCE))

  async function load(): Promise<SyncSessionRecord | null> {
    // Before the keyring is ready, a signed-in user would count as signed out.
    if (isStored()) await keystore.unlock({ isPatient: true })
    return loadSession(storage)
  }

  return {
    isStored,
    load,
    async save(session: Omit<SyncSessionRecord, 'savedAt'>): Promise<void> {
      current = session
      await keystore.unlock()
      // The user may take long to unlock the keyring, and sign out meanwhile.
      if (current !== session) throw new Error('The session has changed')
      await saveSession(storage, session)
    },
    /** For the main process's own requests, also without a keyring. */
    current: async () => current ?? (await load()),
    async clear(): Promise<void> {
      current = null
      await clearSession(storage)
    },
  }
}
