import { argon2id } from 'hash-wasm'
import { expect, test } from 'vitest'
import { syncCrypto } from './index.ts'

const key = new Uint8Array(32).fill(7)
const text = new TextEncoder().encode('Plan')

test('an envelope opens only whole and under its own key', () => {
  const envelope = syncCrypto.sealEnvelope(key, text)
  expect(envelope.length).toBe(text.length + 28)
  expect(syncCrypto.openEnvelope(key, envelope)).toEqual(text)
  expect(syncCrypto.sealEnvelope(key, text)).not.toEqual(envelope)

  for (const at of [0, 13, envelope.length - 1]) {
    const changed = envelope.slice()
    changed[at]! ^= 1
    expect(() => syncCrypto.openEnvelope(key, changed)).toThrow('aes/gcm: invalid ghash tag')
  }
  expect(() => syncCrypto.openEnvelope(new Uint8Array(32), envelope)).toThrow('aes/gcm: invalid ghash tag')
  expect(() => syncCrypto.openEnvelope(key, envelope.slice(0, 27))).toThrow('ciphertext too short')
  expect(() => syncCrypto.openEnvelope(key.slice(1), envelope)).toThrow('key must be 32 bytes')
})

test('passwords give the keys of the stored parameters', async () => {
  const salt = new Uint8Array(16).fill(1)
  const expected = await argon2id({
    password: 'correct horse',
    salt,
    iterations: 3,
    memorySize: 65536,
    parallelism: 1,
    hashLength: 64,
    outputType: 'hex',
  })
  const { masterKey, authKey } = await syncCrypto.deriveSyncKeys('correct horse', salt)
  expect(Buffer.concat([masterKey, authKey]).toString('hex')).toBe(expected)
  await expect(syncCrypto.deriveSyncKeys('', salt)).rejects.toThrow('password must not be empty')
  await expect(syncCrypto.deriveSyncKeys('a', salt.slice(1))).rejects.toThrow('salt must be 16 bytes')
})

// Other devices compute the same values, so these must never change.
test('derived keys and fingerprints stay as stored data knows them', () => {
  const hex = (data: Uint8Array) => Buffer.from(data).toString('hex')
  expect({
    file: hex(syncCrypto.deriveLegacyFileKey(key, '/a.md')),
    state: hex(syncCrypto.deriveStateKey(key)),
    path: syncCrypto.computePathFingerprint(key, '/a.md'),
    source: syncCrypto.computeSourceCommitment(key, new Uint8Array()),
  }).toMatchInlineSnapshot(`
    {
      "file": "6dd94b04e82859befc4ef5f67027a4f970fb221b50a9005b10dd94f42690e274",
      "path": "6cdf78959dcfe15ded238384397d8c2d8e527611675607b5797a58d879f17ecd",
      "source": "6f13278c00a233f3769b66dba1bd178f1eacf006a8114e2a72dc19f96f246e56",
      "state": "483e678ae0ef5c7aa98f0dcc3a56fd6e011c5a43d81a30baf1d324703eb75578",
    }
  `)
})
