export interface RuntimeCrypto {
  randomBytes(count: number): Uint8Array<ArrayBuffer>
  sha256(data: string | Uint8Array<ArrayBuffer>): Promise<Uint8Array<ArrayBuffer>>
}

/** The limit of `crypto.getRandomValues` for one call. */
const RANDOM_BYTES_AT_ONCE = 65_536

export const createRuntimeCrypto = (): RuntimeCrypto => ({
  randomBytes(count) {
    const bytes = new Uint8Array(count)
    for (let at = 0; at < count; at += RANDOM_BYTES_AT_ONCE)
      crypto.getRandomValues(bytes.subarray(at, at + RANDOM_BYTES_AT_ONCE))
    return bytes
  },
  async sha256(data) {
    const bytes = typeof data === 'string' ? new TextEncoder().encode(data) : data
    return new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
  },
})
