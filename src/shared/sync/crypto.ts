/** Length of every symmetric key. */
export const SYNC_KEY_BYTES = 32
/** Iterations, memory in KiB, parallelism. Changing one locks everybody out of what they sealed before. */
export const SYNC_ARGON2_PARAMS = { t: 3, m: 65536, p: 1 } as const

const SALT_BYTES = 16
const NONCE_BYTES = 12
const TAG_BYTES = 16

export interface SyncKeys {
  masterKey: Uint8Array
  authKey: Uint8Array
}

/** What each process does in its own way. The ciphertext ends with the 16-byte tag. */
export interface CryptoPrimitives {
  randomBytes(length: number): Uint8Array
  argon2id(
    password: Uint8Array,
    salt: Uint8Array,
    options: { t: number; m: number; p: number; length: number },
  ): Promise<Uint8Array>
  encrypt(key: Uint8Array, nonce: Uint8Array, plaintext: Uint8Array): Uint8Array
  /** Throws when the tag does not verify. */
  decrypt(key: Uint8Array, nonce: Uint8Array, ciphertext: Uint8Array): Uint8Array
  hkdf(key: Uint8Array, salt: Uint8Array, info: Uint8Array, length: number): Uint8Array
  hmac(key: Uint8Array, data: Uint8Array): Uint8Array
}

export type SyncCrypto = ReturnType<typeof createSyncCrypto>

const utf8 = (text: string) => new TextEncoder().encode(text)
const hex = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')

function requireKey(key: Uint8Array, name: string) {
  if (key.length !== SYNC_KEY_BYTES) throw new Error(`${name} must be ${SYNC_KEY_BYTES} bytes`)
}

/**
 * Keys, envelopes and fingerprints of protected files and of both sync engines. Data sealed by one process or
 * device is opened by another, so bytes, labels and messages stay as they are.
 */
export function createSyncCrypto(primitives: CryptoPrimitives) {
  function derive(vaultKey: Uint8Array, label: string, info: string) {
    requireKey(vaultKey, 'vaultKey')
    return primitives.hkdf(vaultKey, utf8(label), utf8(info), SYNC_KEY_BYTES)
  }

  /** Nonce, ciphertext and tag: always 28 bytes longer than the plaintext. */
  function seal(key: Uint8Array, nonce: Uint8Array, plaintext: Uint8Array): Uint8Array {
    requireKey(key, 'key')
    const sealed = primitives.encrypt(key, nonce, plaintext)
    const envelope = new Uint8Array(NONCE_BYTES + sealed.length)
    envelope.set(nonce)
    envelope.set(sealed, NONCE_BYTES)
    return envelope
  }

  const sealEnvelope = (key: Uint8Array, plaintext: Uint8Array) =>
    seal(key, primitives.randomBytes(NONCE_BYTES), plaintext)

  function openEnvelope(key: Uint8Array, envelope: Uint8Array): Uint8Array {
    requireKey(key, 'key')
    if (envelope.length < NONCE_BYTES + TAG_BYTES) throw new Error('ciphertext too short')
    try {
      return primitives.decrypt(key, envelope.subarray(0, NONCE_BYTES), envelope.subarray(NONCE_BYTES))
    } catch {
      throw new Error('aes/gcm: invalid ghash tag')
    }
  }

  return {
    async deriveSyncKeys(password: string, salt: Uint8Array): Promise<SyncKeys> {
      if (!password) throw new Error('password must not be empty')
      if (salt.length !== SALT_BYTES) throw new Error(`salt must be ${SALT_BYTES} bytes`)
      const { t, m } = SYNC_ARGON2_PARAMS
      console.log(`[crypto] argon2id starting (m=${m}, t=${t})`)
      const start = performance.now()
      const derived = await primitives.argon2id(utf8(password), salt, {
        ...SYNC_ARGON2_PARAMS,
        length: 2 * SYNC_KEY_BYTES,
      })
      console.log(`[crypto] argon2id finished in ${Math.round(performance.now() - start)}ms`)
      return { masterKey: derived.slice(0, SYNC_KEY_BYTES), authKey: derived.slice(SYNC_KEY_BYTES) }
    },
    generateSalt: () => primitives.randomBytes(SALT_BYTES),
    generateDataKey: () => primitives.randomBytes(SYNC_KEY_BYTES),
    sealEnvelope,
    openEnvelope,
    /**
     * Seals the content with another key. Keeps the nonce, which that key has never had, so that all devices that do this
     * get the same envelope.
     */
    changeEnvelopeKey: (from: Uint8Array, to: Uint8Array, envelope: Uint8Array) =>
      seal(to, envelope.subarray(0, NONCE_BYTES), openEnvelope(from, envelope)),
    wrapDataKey: sealEnvelope,
    unwrapDataKey: openEnvelope,
    deriveLegacyFileKey(vaultKey: Uint8Array, filePath: string) {
      requireKey(vaultKey, 'vaultKey')
      if (!filePath) throw new Error('filePath must not be empty')
      return derive(vaultKey, 'yorv-sync-file-key-v1', filePath)
    },
    /** Seals the headers of all synced items. */
    deriveMetadataKey: (vaultKey: Uint8Array) => derive(vaultKey, 'yorv-sync-metadata-key-v1', 'metadata'),
    deriveStateKey: (vaultKey: Uint8Array) => derive(vaultKey, 'yorv-sync-state-v1', 'state'),
    computePathFingerprint(vaultKey: Uint8Array, logicalPath: string) {
      requireKey(vaultKey, 'vaultKey')
      if (!logicalPath) throw new Error('logicalPath must not be empty')
      const key = derive(vaultKey, 'yorv-sync-path-fingerprint-v1', 'path-fingerprint')
      return hex(primitives.hmac(key, utf8(logicalPath)))
    },
    /** HMACs under a key that is derived for one purpose and wiped at once. */
    keyedDigests(vaultKey: Uint8Array, label: string, info: string, texts: readonly string[]): Uint8Array[] {
      const key = derive(vaultKey, label, info)
      try {
        return texts.map((text) => primitives.hmac(key, utf8(text)))
      } finally {
        key.fill(0)
      }
    },
    computeSourceCommitment(vaultKey: Uint8Array, source: Uint8Array) {
      const key = derive(vaultKey, 'yorv-sync-setup-source-commitment-v1', 'source-commitment')
      return hex(primitives.hmac(key, source))
    },
  }
}
