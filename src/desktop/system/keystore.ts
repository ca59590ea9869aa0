import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { Keystore } from '../types.ts'

/** Where the wrapping key lies between two starts. */
export interface KeyPlace {
  read(): Promise<Uint8Array | null>
  write(key: Uint8Array): Promise<void>
}

export interface SystemKeystore extends Keystore {
  /** The keyring has answered, or the user takes long to unlock it. A key that comes later is still taken. */
  ready: Promise<void>
}

const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
const FORMAT = 1

/** Asks for the key in the background: nothing waits for the keyring but those who ask `ready`. */
export function createKeystore(
  { place = keyring(), log, patience = 60_000 }: { place?: KeyPlace; log(line: string): void; patience?: number },
): SystemKeystore {
  let key: Uint8Array | null = null
  const fetched = fetchKey(place).then((found) => {
    key = found
  }, (error) => log(`[Desktop] No keyring: secrets can't be stored (${error.message})`))
  let timer: NodeJS.Timeout
  const late = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, patience)
    timer.unref()
  })
  const demand = () => {
    if (!key) throw new Error('The keyring of the system is not available')
    return key
  }
  return {
    ready: Promise.race([fetched, late]).finally(() => clearTimeout(timer)),
    available: () => key !== null,
    seal(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', demand(), nonce)
      const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([Buffer.of(FORMAT), nonce, cipher.getAuthTag(), content])
    },
    unseal(sealed) {
      const bytes = Buffer.from(sealed)
      const start = 1 + NONCE_BYTES + TAG_BYTES
      if (bytes[0] !== FORMAT || bytes.length < start) throw new Error('Not a sealed text')
      const decipher = createDecipheriv('aes-256-gcm', demand(), bytes.subarray(1, 1 + NONCE_BYTES), { authTagLength: TAG_BYTES })
      decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, start))
      return Buffer.concat([decipher.update(bytes.subarray(start)), decipher.final()]).toString('utf8')
    },
  }
}

async function fetchKey(place: KeyPlace): Promise<Uint8Array> {
  let key = await place.read()
  if (!key) {
    await place.write(randomBytes(KEY_BYTES))
    // Another Yorv may have stored its key at the same moment: what is kept counts.
    key = await place.read()
  }
  if (key?.length !== KEY_BYTES) throw new Error('the keyring holds no usable key')
  return key
}

/** The user's keyring, which keeps secrets over a restart; the library's default would not always. */
function keyring(): KeyPlace {
  const entry = async () => {
    const { AsyncEntry } = await import('@napi-rs/keyring')
    return new AsyncEntry('yorv', 'wrapping-key', { linux: { store: 'secret-service' } })
  }
  return {
    async read() {
      const secret = await (await entry()).getSecret()
      return secret && Uint8Array.from(secret)
    },
    async write(key) {
      await (await entry()).setSecret(key)
    },
  }
}
