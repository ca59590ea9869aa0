import type { Keystore } from '#desktop/types.ts'

/** How a sealed secret begins in the settings file; any other text was stored in the clear by an earlier version. */
export const SEALED_SECRET_PREFIX = 'enc_v1::'

export interface SecretSealer {
  /** undefined when the keystore cannot seal: the caller keeps what it has stored. */
  sealSecret(text: string): string | undefined
  /** Empty when the secret cannot be unsealed. */
  unsealSecret(value: string): string
}

export const isPlaintextSecret = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && !value.startsWith(SEALED_SECRET_PREFIX)

export function createSecretSealer(keystore: Keystore): SecretSealer {
  return {
    sealSecret(text) {
      if (!text) return ''
      if (!keystore.available()) {
        console.warn('[Settings] OS keystore unavailable; the API key was not stored.')
        return undefined
      }
      try {
        return SEALED_SECRET_PREFIX + Buffer.from(keystore.seal(text)).toString('base64')
      } catch (error) {
        console.warn('[Settings] Sealing failed; the API key was not stored.', error)
        return undefined
      }
    },

    unsealSecret(value) {
      if (!value.startsWith(SEALED_SECRET_PREFIX)) return value
      if (!keystore.available()) {
        console.warn('[Settings] OS keystore unavailable; cannot decrypt stored API key.')
        return ''
      }
      try {
        return keystore.unseal(Buffer.from(value.slice(SEALED_SECRET_PREFIX.length), 'base64'))
      } catch (error) {
        console.error('[Settings] Failed to decrypt stored API key:', error)
        return ''
      }
    },
  }
}
