import type { Keystore } from '#desktop/types.ts'

/** How a sealed secret begins in the settings file; any other text was stored in the clear by an earlier version. */
const SEALED_SECRET_PREFIX = 'enc_v1::'

export interface SecretSealer {
  /** undefined when the keystore cannot seal: the caller keeps what it has stored. */
  sealSecret(text: string): string | undefined
  /** Empty when the secret cannot be unsealed. */
  unsealSecret(value: string): string
}

export const isPlaintextSecret = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && !value.startsWith(SEALED_SECRET_PREFIX)

/** The owner and its name for a secret are for the log. */
export function createSecretSealer(keystore: Keystore, owner = 'Settings', secret = 'API key'): SecretSealer {
  return {
    sealSecret(text) {
      if (!text) return ''
      if (!keystore.available()) {
        console.warn(`[${owner}] OS keystore unavailable; the ${secret} was not stored.`)
        return undefined
      }
      try {
        return SEALED_SECRET_PREFIX + Buffer.from(keystore.seal(text)).toString('base64')
      } catch (error) {
        console.warn(`[${owner}] Sealing failed; the ${secret} was not stored.`, error)
        return undefined
      }
    },

    unsealSecret(value) {
      if (!value.startsWith(SEALED_SECRET_PREFIX)) return value
      if (!keystore.available()) {
        console.warn(`[${owner}] OS keystore unavailable; cannot decrypt stored ${secret}.`)
        return ''
      }
      try {
        return keystore.unseal(Buffer.from(value.slice(SEALED_SECRET_PREFIX.length), 'base64'))
      } catch (error) {
        console.error(`[${owner}] Failed to decrypt stored ${secret}:`, error)
        return ''
      }
    },
  }
}
