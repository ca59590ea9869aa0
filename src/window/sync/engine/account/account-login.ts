import { FoundationAccountError, isServerOrigin, isUuidV4 } from '#shared/sync/binding/index.ts'
import { fromBase64, toBase64 } from '#shared/sync/base64.ts'
import { isSha256Hex } from '../protocol/index.ts'

/** What signing in leads to. */
export interface AccountLogin {
  serverOrigin: string
  accountId: string
  email: string
  /** 64 hexadecimal digits. */
  token: string
  /** Null until the account has a vault password, as is the salt. */
  wrappedVaultKey: Uint8Array | null
  encryptionSalt: Uint8Array | null
}

/** The account as the system's keyring seals it. */
export interface SecureAccountRecord extends AccountLogin {
  recordId: string
  /** Null while the vault is locked. */
  vaultKey: Uint8Array | null
}

const SALT_BYTES = 16
const WRAPPED_KEY_BYTES = 60
const KEY_BYTES = 32
const SECURE_RECORD_MAX_BYTES = 16_384
const RECORD_VERSION = 1
const RECORD_FIELDS = [
  'version',
  'recordId',
  'serverOrigin',
  'accountId',
  'email',
  'token',
  'wrappedVaultKey',
  'encryptionSalt',
  'vaultKey',
]

const refuse = (code: string): never => {
  throw new FoundationAccountError(code)
}

const isText = (value: unknown, longest: number) =>
  typeof value === 'string' && value.length >= 1 && value.length <= longest

const isKey = (value: unknown, length: number) => value instanceof Uint8Array && value.length === length

/** Returns a copy. */
export function validateLogin(login: AccountLogin): AccountLogin {
  if (typeof login !== 'object' || login === null) return refuse('invalid-login')
  const { serverOrigin, accountId, email, token, wrappedVaultKey, encryptionSalt } = login
  if (!isServerOrigin(serverOrigin)) refuse('invalid-origin')
  // A token is written like a SHA-256.
  if (!isText(accountId, 256) || !isText(email, 320) || !isSha256Hex(token)) refuse('invalid-login')
  if (wrappedVaultKey === null && encryptionSalt === null) {
    return { serverOrigin, accountId, email, token, wrappedVaultKey, encryptionSalt }
  }
  if (!isKey(wrappedVaultKey, WRAPPED_KEY_BYTES) || !isKey(encryptionSalt, SALT_BYTES)) refuse('invalid-key-envelope')
  return {
    serverOrigin,
    accountId,
    email,
    token,
    wrappedVaultKey: wrappedVaultKey!.slice(),
    encryptionSalt: encryptionSalt!.slice(),
  }
}

export const isVaultKey = (value: unknown): value is Uint8Array => isKey(value, KEY_BYTES)

/** The text never changes for a record, as its digest proves that the stored one is meant. */
export function encodeSecureAccountRecord(record: SecureAccountRecord): string {
  const { serverOrigin, accountId, email, token, wrappedVaultKey, encryptionSalt } = validateLogin(record)
  const { recordId, vaultKey } = record
  const isLocked = vaultKey === null
  if (!isUuidV4(recordId) || !(isLocked || (isVaultKey(vaultKey) && wrappedVaultKey))) refuse('invalid-secure-record')
  const text = JSON.stringify({
    version: RECORD_VERSION,
    recordId,
    serverOrigin,
    accountId,
    email,
    token,
    wrappedVaultKey: wrappedVaultKey && toBase64(wrappedVaultKey),
    encryptionSalt: encryptionSalt && toBase64(encryptionSalt),
    vaultKey: vaultKey && toBase64(vaultKey),
  })
  return isShortEnough(text) ? text : refuse('invalid-secure-record')
}

const isShortEnough = (text: string) => new TextEncoder().encode(text).length <= SECURE_RECORD_MAX_BYTES

function decodeBytes(value: unknown, length: number): Uint8Array | null {
  if (value === null) return null
  if (typeof value !== 'string' || !/^[A-Za-z0-9+/]{1,128}={0,2}$/.test(value)) return refuse('invalid-secure-record')
  const bytes = fromBase64(value)
  return bytes.length === length && toBase64(bytes) === value ? bytes : refuse('invalid-secure-record')
}

function parseRecord(text: string): Record<string, unknown> {
  if (!isShortEnough(text)) refuse('invalid-secure-record')
  try {
    const stored = JSON.parse(text) as Record<string, unknown>
    const isComplete =
      Object.keys(stored).length === RECORD_FIELDS.length &&
      RECORD_FIELDS.every((field) => Object.hasOwn(stored, field))
    if (isComplete && stored.version === RECORD_VERSION) return stored
  } catch {
    // An unreadable text is refused like one with the wrong form.
  }
  return refuse('invalid-secure-record')
}

export function decodeSecureAccountRecord(text: string): SecureAccountRecord {
  const stored = parseRecord(text)
  const record = {
    ...stored,
    wrappedVaultKey: decodeBytes(stored.wrappedVaultKey, WRAPPED_KEY_BYTES),
    encryptionSalt: decodeBytes(stored.encryptionSalt, SALT_BYTES),
    vaultKey: decodeBytes(stored.vaultKey, KEY_BYTES),
  } as SecureAccountRecord
  encodeSecureAccountRecord(record)
  const { recordId, vaultKey } = record
  return { ...validateLogin(record), recordId, vaultKey }
}
