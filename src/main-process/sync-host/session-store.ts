import type { Keystore } from '#desktop'
import { DAY_MS } from '#shared/paths/index.ts'
import type { SyncSessionRecord } from '#shared/sync/service/index.ts'

export interface SessionStorageAdapter {
  isAvailable(): boolean
  encrypt(text: string): Uint8Array
  decrypt(sealed: Uint8Array): string
  getPref(key: string): string | null
  setPref(key: string, value: string): Promise<void>
  deletePref(key: string): Promise<void>
}

export const SYNC_SESSION_PREFERENCE = 'sync.session.encrypted'
const LIFETIME = 30 * DAY_MS

const toBase64 = (bytes: Uint8Array | null | undefined) => (bytes ? Buffer.from(bytes).toString('base64') : null)
const fromBase64 = (text: unknown) =>
  typeof text === 'string' && text ? new Uint8Array(Buffer.from(text, 'base64')) : null

export const sessionStorage = (
  keystore: Keystore,
  preferences: { getPreference(key: string): string | null; setPreference(key: string, value: string): Promise<void> },
): SessionStorageAdapter => ({
  isAvailable: () => keystore.available(),
  encrypt: (text) => keystore.seal(text),
  decrypt: (sealed) => keystore.unseal(sealed),
  getPref: (key) => preferences.getPreference(key),
  setPref: (key, value) => preferences.setPreference(key, value),
  deletePref: (key) => preferences.setPreference(key, ''),
})

/** Keeps the one signed-in sync account: sealed, or not at all. */
export async function saveSession(
  storage: SessionStorageAdapter,
  session: Omit<SyncSessionRecord, 'savedAt'>,
): Promise<void> {
  if (!storage.isAvailable()) throw new Error('OS keychain not available - cannot persist session')
  const record = {
    email: session.email,
    userId: session.userId,
    sessionToken: session.sessionToken,
    masterKeyB64: toBase64(session.masterKey),
    vaultKeyB64: toBase64(session.vaultKey),
    wrappedVaultKeyB64: toBase64(session.wrappedVaultKey),
    encryptionSaltB64: toBase64(session.encryptionSalt),
    workerUrl: session.workerUrl,
    savedAt: Date.now(),
  }
  await storage.setPref(SYNC_SESSION_PREFERENCE, toBase64(storage.encrypt(JSON.stringify(record)))!)
}

export async function loadSession(storage: SessionStorageAdapter): Promise<SyncSessionRecord | null> {
  try {
    const sealed = storage.isAvailable() && fromBase64(storage.getPref(SYNC_SESSION_PREFERENCE))
    if (!sealed) return null
    const record = JSON.parse(storage.decrypt(sealed))
    const { email, userId, sessionToken, workerUrl } = record
    if ([email, userId, sessionToken, workerUrl].some((value) => typeof value !== 'string')) return null
    const savedAt = record.savedAt ?? Date.now()
    if (Date.now() - savedAt > LIFETIME) {
      console.log('[sessionPersist] session expired (older than 30 days) - clearing')
      await clearSession(storage)
      return null
    }
    return {
      email,
      userId,
      sessionToken,
      masterKey: fromBase64(record.masterKeyB64),
      vaultKey: fromBase64(record.vaultKeyB64),
      wrappedVaultKey: fromBase64(record.wrappedVaultKeyB64),
      encryptionSalt: fromBase64(record.encryptionSaltB64),
      workerUrl,
      savedAt,
    }
  } catch (error) {
    console.error('[sessionPersist] failed to load session - treating as logged out', error)
    return null
  }
}

export const clearSession = (storage: SessionStorageAdapter) => storage.deletePref(SYNC_SESSION_PREFERENCE)
