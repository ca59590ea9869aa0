import { randomBytes, randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { ENGINE_LIMITS } from '../protocol/index.ts'
import { AttachmentCodec, FileCodec, type PutCapture, RecordCodec, type RecordDocument, referenceOf } from './index.ts'

const vaultKey = new Uint8Array(randomBytes(32))
const scope = { vaultId: `vault_${'a'.repeat(32)}`, epoch: 1 }
const identity = () => ({ scope, itemId: randomUUID() })
const codec = new FileCodec(vaultKey, ENGINE_LIMITS)
const text = (value: string) => new TextEncoder().encode(value)

test('a file opens as it was sealed, and equal versions are recognised', () => {
  const id = identity()
  const first = codec.seal(id, '/Notes/Plans/A.md', text('hello'))
  const again = codec.seal(id, '/Notes/Plans/A.md', text('hello'), first.metadataCiphertext)
  expect(again.fingerprint).toBe(first.fingerprint)
  expect(again.ciphertext).not.toEqual(first.ciphertext)
  const { header, plaintext, capture } = codec.open(id, referenceOf(again), again.ciphertext)
  expect([header.path, plaintext, capture]).toEqual(['/Notes/Plans/A.md', text('hello'), again])
  expect(header.wrappedDek).toBe(codec.describe(id, first.metadataCiphertext).wrappedDek)
  expect(codec.seal(id, '/Notes/Plans/a.md', text('hello')).fingerprint).not.toBe(first.fingerprint)
})

test('files of any size up to the limit are sealed', () => {
  const id = identity()
  const empty = codec.seal(id, '/empty', new Uint8Array())
  expect(empty.ciphertext).toHaveLength(28)
  expect(codec.open(id, referenceOf(empty), empty.ciphertext).plaintext).toHaveLength(0)
  const large = codec.seal(id, '/large', new Uint8Array(10_485_760).fill(7))
  const { plaintext, header } = codec.preview(id, referenceOf(large), large.ciphertext, 16_384)
  expect([plaintext, header.plaintextBytes]).toEqual([new Uint8Array(16_384).fill(7), 10_485_760])
  expect(() => codec.seal(id, '/large', new Uint8Array(10_485_761))).toThrow('content-too-large')
})

test('one place has one claim, on every system', () => {
  const claim = codec.pathClaim(scope, '/Notes/Café/a.md')
  expect(codec.pathClaim(scope, '/notes/CAFE\u0301/A.MD')).toEqual(claim)
  expect(claim.ancestors[0]).toBe(codec.pathClaim(scope, '/Notes').leaf)
  expect(codec.pathClaim({ ...scope, epoch: 2 }, '/Notes/Café/a.md').leaf).not.toBe(claim.leaf)
  expect(codec.pathClaim(scope, '/a'.repeat(64)).ancestors).toHaveLength(63)
  expect(() => codec.pathClaim(scope, '/a'.repeat(65))).toThrow('path-too-deep')
  expect(codec.pathClaim(scope, '/.yorv/attachments/a.png').ancestors).toHaveLength(2)
  for (const path of [
    '/.yorv/Attachments/a.png',
    '/.yorv/config.json',
    'a.md',
    '/a/../b',
    '/\ud835',
    `/${'a'.repeat(4096)}`,
  ]) {
    expect(() => codec.pathClaim(scope, path), path.slice(0, 30)).toThrow('invalid-path')
  }
})

test('nothing opens that was changed, or that belongs to another item', () => {
  const id = identity()
  const sealed = codec.seal(id, '/a.md', text('hello'))
  const change = referenceOf(sealed)
  const damaged = sealed.ciphertext.map((byte, index) => (index === 20 ? byte ^ 1 : byte))
  const open = (of: typeof id, more: Partial<typeof change>, bytes = sealed.ciphertext) =>
    codec.openSnapshot(of, { ...change, ...more }, bytes)
  expect(() => open(identity(), {})).toThrow('identity-mismatch')
  expect(() => open(id, {}, damaged)).toThrow('ciphertext-mismatch')
  const sameLength = referenceOf({ ...sealed, ciphertext: damaged })
  expect(() => open(id, sameLength, damaged)).toThrow('content-authentication-failed')
  expect(() => codec.preview(id, sameLength, damaged, 0)).toThrow('content-authentication-failed')
  expect(() => open(id, { pathClaim: codec.pathClaim(scope, '/b.md') })).toThrow('path-claim-mismatch')
  const stranger = new FileCodec(new Uint8Array(randomBytes(32)), ENGINE_LIMITS)
  expect(() => stranger.describe(id, sealed.metadataCiphertext)).toThrow('metadata-authentication-failed')
  stranger.dispose()
  expect(() => stranger.seal(id, '/a.md', text(''))).toThrow('disposed')
  expect(() => stranger.describe(id, sealed.metadataCiphertext)).toThrow('disposed')
})

test('attachments and records tell each other apart', () => {
  const attachments = new AttachmentCodec(vaultKey, ENGINE_LIMITS)
  const records = new RecordCodec(vaultKey, ENGINE_LIMITS)
  const id = identity()
  const state = {
    format: 'yorv-sync-attachment/1' as const,
    noteItemId: randomUUID(),
    fileItemId: randomUUID(),
    fileName: 'scan.pdf',
    createdAt: 5,
  }
  const link = attachments.seal(id, state)
  expect(attachments.openCapture(id, link)).toEqual(state)
  expect(attachments.open(id, referenceOf(link), link.ciphertext).capture).toEqual(link)
  expect(() => attachments.seal(id, { ...state, fileName: '../scan.pdf' })).toThrow('invalid-file-name')
  expect(() => attachments.openCapture(id, { ...link, fingerprint: 'a'.repeat(64) })).toThrow(
    'snapshot-fingerprint-mismatch',
  )

  const record: RecordDocument = {
    format: 'yorv-sync-record/1',
    kind: 'inbox_capture',
    key: 'capture-1',
    fields: { title: { v: 'Milk', t: 5 }, deleted: { v: false, t: 0 } },
  }
  const recordId = { scope, itemId: records.itemId('inbox_capture', 'capture-1') }
  expect(new RecordCodec(vaultKey, ENGINE_LIMITS).itemId('inbox_capture', 'capture-1')).toBe(recordId.itemId)
  expect(records.itemId('settings', 'capture-1')).not.toBe(recordId.itemId)
  const sealed = records.seal(recordId, record)
  expect(records.seal(recordId, record).fingerprint).toBe(sealed.fingerprint)
  expect(records.openCapture(recordId, sealed)).toEqual(record)
  expect(() => records.seal(id, record)).toThrow('record-identity-mismatch')

  const known = (capture: PutCapture) =>
    [attachments, records].map((each) => each.recognizes(capture.metadataCiphertext))
  expect([known(link), known(sealed)]).toEqual([
    [true, false],
    [false, true],
  ])
})
