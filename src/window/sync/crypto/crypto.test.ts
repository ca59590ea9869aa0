import { createCipheriv } from 'node:crypto'
import { expect, test } from 'vitest'
import { openEnvelopeInPieces, syncCrypto, unwrapVaultKey, wrapVaultKey } from './index.ts'

const key = new Uint8Array(32).fill(7)

/** Encrypts a text as the main process does. */
function sealed(text: Uint8Array) {
  const nonce = new Uint8Array(12).fill(9)
  const cipher = createCipheriv('aes-256-gcm', key, nonce)
  return new Uint8Array(Buffer.concat([nonce, cipher.update(text), cipher.final(), cipher.getAuthTag()]))
}

function pieces(envelope: Uint8Array) {
  const found: Uint8Array[] = []
  openEnvelopeInPieces(key, envelope, (piece) => found.push(piece))
  return found
}

test.each([
  [0, []],
  [5, [5]],
  [65_536, [65_536]],
  [65_537, [65_536, 1]],
])('an envelope of %i bytes opens at once and in pieces', (length, expected) => {
  const text = Uint8Array.from({ length }, (_, index) => index % 251)
  const envelope = sealed(text)
  expect(Buffer.compare(syncCrypto.openEnvelope(key, envelope), text)).toBe(0)
  const found = pieces(envelope)
  expect(found.map((piece) => piece.length)).toEqual(expected)
  expect(Buffer.compare(Buffer.concat(found), text)).toBe(0)
})

test('nothing of a changed envelope is handed over', () => {
  const envelope = sealed(new Uint8Array(70_000))
  for (const at of [0, 12, 69_000, envelope.length - 1]) {
    const changed = envelope.slice()
    changed[at]! ^= 1
    const found: Uint8Array[] = []
    expect(() => openEnvelopeInPieces(key, changed, (piece) => found.push(piece))).toThrow('invalid ghash tag')
    expect(found).toEqual([])
  }
  expect(() => pieces(envelope.slice(0, 27))).toThrow('ciphertext too short')
})

test('a vault key comes back only under its master key', () => {
  const vaultKey = syncCrypto.generateDataKey()
  const wrapped = wrapVaultKey(key, vaultKey)
  expect(wrapped.length).toBe(60)
  expect(unwrapVaultKey(key, wrapped)).toEqual(vaultKey)
  expect(() => unwrapVaultKey(new Uint8Array(32), wrapped)).toThrow('aes/gcm: invalid ghash tag')
  expect(() => unwrapVaultKey(key, syncCrypto.sealEnvelope(key, new Uint8Array(16)))).toThrow('unexpected length 16')
})
