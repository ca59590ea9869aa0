import { generateVaultKey, syncCrypto, unwrapVaultKey, wrapVaultKey } from '../crypto/index.ts'
import type { AccountKeys, AuthenticatedAccount, SyncAuthClient } from './auth-client.ts'

type Client<Method extends keyof SyncAuthClient> = Pick<SyncAuthClient, Method>

/** The keys of an unlocked vault, and what the service keeps to unlock it again. */
export interface VaultKeys {
  masterKey: Uint8Array
  vaultKey: Uint8Array
  wrappedVaultKey: Uint8Array
  encryptionSalt: Uint8Array
}

const { deriveSyncKeys, generateSalt } = syncCrypto

function requireText(texts: Record<string, string>) {
  for (const [name, text] of Object.entries(texts)) if (!text) throw new Error(`${name} must not be empty`)
}

/** The half of the password's key that could open something is not used for accounts. */
async function newAccountKeys(password: string): Promise<AccountKeys> {
  const accountSalt = generateSalt()
  const { authKey } = await deriveSyncKeys(password, accountSalt)
  return { accountSalt, accountAuthKey: authKey }
}

export async function signupWithPassword(client: Client<'signup'>, email: string, accountPassword: string) {
  requireText({ email, accountPassword })
  const keys = await newAccountKeys(accountPassword)
  await client.signup({ email, ...keys })
  return { status: 'confirmation_sent' as const, accountAuthKey: keys.accountAuthKey }
}

export async function loginWithPassword(
  client: Client<'fetchSalt' | 'login'>,
  email: string,
  accountPassword: string,
): Promise<AuthenticatedAccount> {
  requireText({ email, accountPassword })
  const { accountSalt } = await client.fetchSalt(email)
  const { masterKey, authKey } = await deriveSyncKeys(accountPassword, accountSalt)
  try {
    return await client.login({ email, authKey })
  } finally {
    masterKey.fill(0)
    authKey.fill(0)
  }
}

/** Throws 'aes/gcm: invalid ghash tag' for a wrong password. */
export async function unlockVaultKey(
  encryptionPassword: string,
  encryptionSalt: Uint8Array,
  wrappedVaultKey: Uint8Array,
): Promise<Pick<VaultKeys, 'masterKey' | 'vaultKey'>> {
  requireText({ encryptionPassword })
  const { masterKey } = await deriveSyncKeys(encryptionPassword, encryptionSalt)
  return { masterKey, vaultKey: unwrapVaultKey(masterKey, wrappedVaultKey) }
}

/** Has the service keep the vault key under this password from now on. */
async function storeVaultKey(
  client: Client<'changeEncryptionPassword'>,
  sessionToken: string,
  password: string,
  vaultKey: Uint8Array,
): Promise<VaultKeys> {
  const encryptionSalt = generateSalt()
  const { masterKey, authKey } = await deriveSyncKeys(password, encryptionSalt)
  const wrappedVaultKey = wrapVaultKey(masterKey, vaultKey)
  await client.changeEncryptionPassword({
    sessionToken,
    encryptionSalt,
    encryptionAuthKey: authKey,
    wrappedVaultKey,
  })
  return { masterKey, vaultKey, wrappedVaultKey, encryptionSalt }
}

/** A second vault key would make everything unreadable that the first has encrypted. */
export async function setVaultPasswordFlow(
  client: Client<'fetchSalt' | 'changeEncryptionPassword'>,
  { email, sessionToken }: { email: string; sessionToken: string },
  vaultPassword: string,
): Promise<VaultKeys> {
  requireText({ vaultPassword })
  const { encryptionSalt } = await client.fetchSalt(email)
  if (encryptionSalt) throw new Error(HAS_VAULT_PASSWORD)
  return storeVaultKey(client, sessionToken, vaultPassword, generateVaultKey())
}

export const HAS_VAULT_PASSWORD = 'This account already has a vault password. Sign in again to unlock it.'

export async function changeEncryptionPasswordFlow(
  client: Client<'changeEncryptionPassword'>,
  session: { sessionToken: string; masterKey: Uint8Array; wrappedVaultKey: Uint8Array },
  newEncryptionPassword: string,
): Promise<VaultKeys> {
  requireText({ newEncryptionPassword })
  const vaultKey = unwrapVaultKey(session.masterKey, session.wrappedVaultKey)
  return storeVaultKey(client, session.sessionToken, newEncryptionPassword, vaultKey)
}

export async function changeAccountPasswordFlow(
  client: Client<'changeAccountPassword'>,
  sessionToken: string,
  newAccountPassword: string,
): Promise<{ accountAuthKey: Uint8Array }> {
  requireText({ newAccountPassword })
  const keys = await newAccountKeys(newAccountPassword)
  await client.changeAccountPassword({ sessionToken, ...keys })
  return { accountAuthKey: keys.accountAuthKey }
}

export async function resetAccountPasswordFlow(
  client: Client<'resetPassword'>,
  resetToken: string,
  newAccountPassword: string,
): Promise<void> {
  requireText({ newAccountPassword })
  await client.resetPassword({ token: resetToken, ...(await newAccountKeys(newAccountPassword)) })
}
