import { randomBytes } from 'node:crypto'
import { AsyncEntry } from '@napi-rs/keyring'
import { KEY_BYTES } from '../system/sealing.ts'

async function wrappingKey(): Promise<number[]> {
  // The user's own keyring: by default the library may take a store that forgets with the session.
  const entry = new AsyncEntry('yorv', 'wrapping-key', { linux: { store: 'secret-service' } })
  let key = await entry.getSecret()
  if (!key) {
    await entry.setSecret(randomBytes(KEY_BYTES))
    // Another Yorv may have stored its key at the same moment: what is kept counts.
    key = await entry.getSecret()
  }
  if (key?.length !== KEY_BYTES) throw new Error('it holds no usable key')
  return key
}

process.on('disconnect', () => process.exit())
void wrappingKey()
  .then(
    (key) => ({ key }),
    (error: Error) => ({ error: error.message }),
  )
  .then((answer) => {
    process.send!(answer, () => process.exit())
  })
