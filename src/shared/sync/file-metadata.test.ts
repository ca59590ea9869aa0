import { afterEach, expect, test, vi } from 'vitest'
import { createFileMetadataCodec, decodeSyncText, isSyncTextFile } from './file-metadata.ts'

afterEach(() => void vi.restoreAllMocks())

const { encryptFileMetadata, decryptFileMetadata } = createFileMetadataCodec({
  deriveMetadataKey: (key) => key,
  sealEnvelope: (_key, text) => text,
  openEnvelope: (_key, text) => text,
})
const key = new Uint8Array(32)
const read = (record: unknown) =>
  decryptFileMetadata(key, new TextEncoder().encode(typeof record === 'string' ? record : JSON.stringify(record)))

const folderRename = { groupId: 'g', oldRoot: '/A', newRoot: '/B' }
const LATER = { lifecycleOverride: 'idle', quickCapture: true, wrappedDek: 'AA==', folderRename } as const

test('metadata comes back as it was sealed', () => {
  const record = { path: '/a.md', createdAt: 1, modifiedAt: 2, ...LATER }
  expect(decryptFileMetadata(key, encryptFileMetadata(key, record))).toEqual(record)
  expect(() => encryptFileMetadata(key, { path: '' })).toThrow('metadata.path must not be empty')
})

test.each([
  ['of version 1', { v: 1, path: '/a', createdAt: 1, ...LATER }, { path: '/a', createdAt: 1 }],
  ['of version 2', { v: 2, path: '/a', ...LATER }, { path: '/a', lifecycleOverride: 'idle', quickCapture: true }],
  ['with wrong values', { v: 3, path: '/a', createdAt: '1', lifecycleOverride: 'x', quickCapture: 1 }, { path: '/a' }],
  ['of a rename without a group', { v: 3, path: '/a', folderRename: { ...folderRename, groupId: '' } }, { path: '/a' }],
  ['of a later version', { v: 4, path: '/a' }, 'unsupported metadata version: 4'],
  ['without a version', { path: '/a' }, 'unsupported metadata version: undefined'],
  ['without a path', { v: 3 }, 'metadata missing path'],
  ['that is null', null, 'metadata is not an object'],
  ['that is no JSON', '{', 'metadata is not valid JSON'],
])('metadata %s', (_what, record, expected) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  if (typeof expected === 'string') expect(() => read(record)).toThrow(expected)
  else expect(read(record)).toEqual(expected)
})

test('only UTF-8 is text, and its byte order mark stays', () => {
  expect(decodeSyncText(Uint8Array.of(0xef, 0xbb, 0xbf, 0x61))).toBe('\uFEFFa')
  expect(decodeSyncText(Uint8Array.of(0xe4))).toBeNull()
  expect(['/a.MD', '/a.txt', '/a.markdown', '/a.md.png', '/md'].filter(isSyncTextFile)).toHaveLength(3)
})
