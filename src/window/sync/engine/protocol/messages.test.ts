import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { sha256Hex } from '#shared/sync/sha256.ts'
import {
  canonicalRequestText,
  ENGINE_LIMITS,
  parseChangesPage,
  parseCheckpointPage,
  parseIntegrityPage,
  parseMutationRequest,
  parseReceipt,
  parseServiceDescriptor,
  parseVaultCatalogue,
  parseVaultCreation,
  requireCanonicalBase64,
  validateVaultName,
} from './index.ts'

const scope = { vaultId: `vault_${'a'.repeat(32)}`, epoch: 2 }
const protocol = 'yorv-sync-foundation/1'
const hash = (text: string) => sha256Hex(text)
const uuid = (digit: number) => `${String(digit).repeat(8)}-0000-4000-8000-000000000000`
const claim = { leaf: hash('/a/b.md'), ancestors: [hash('/a')] }

const content = { ciphertextBytes: 28, ciphertextSha256: hash('x'), metadataCiphertext: 'AAA=', pathClaim: claim }
const put = (revision: number, more: object = {}) => ({
  revision,
  itemId: uuid(revision),
  itemType: 'file',
  parentRevision: 0,
  operationId: uuid(revision),
  kind: 'put',
  ...content,
  ...more,
})
const deletion = (revision: number, parentRevision: number, itemId = uuid(revision)) => ({
  revision,
  itemId,
  itemType: 'file',
  parentRevision,
  operationId: uuid(revision),
  kind: 'delete',
})

const candidate = { kind: 'candidate', id: uuid(5), ciphertextSha256: hash('x'), ciphertextBytes: 28 }
const putMutation = { kind: 'put', object: candidate, metadataCiphertext: 'AAA=', pathClaim: claim }
const request = (more: object = {}, mutation: object = putMutation) => ({
  protocol,
  scope,
  operationId: uuid(1),
  itemId: uuid(2),
  itemType: 'file',
  expectedRevision: 0,
  mutation,
  ...more,
})

test('equal requests have one text, whatever the order of their fields', () => {
  const { id, ciphertextBytes, ciphertextSha256 } = candidate
  const object = { ciphertextBytes, ciphertextSha256, id, kind: 'candidate' }
  const other = request({}, { pathClaim: claim, metadataCiphertext: 'AAA=', object, kind: 'put' })
  const text = canonicalRequestText(request(), ENGINE_LIMITS)
  expect(canonicalRequestText(Object.fromEntries(Object.entries(other).reverse()), ENGINE_LIMITS)).toBe(text)
  expect(text.indexOf('ciphertextSha256')).toBeLessThan(text.indexOf('ciphertextBytes'))
})

const ancestors = (count: number) => Array.from({ length: count }, (_, index) => hash(String(index)))

test.each([
  ['another field', request({ more: 1 }), 'request (unexpected or missing field)'],
  ['a deletion of nothing', request({}, { kind: 'delete' }), 'delete requires an existing revision'],
  ['a path for a record', request({ itemType: 'state' }), 'state has no filesystem path'],
  ['no path claim', request({}, { ...putMutation, pathClaim: null }), 'pathClaim (object required)'],
  [
    'too many folders',
    request({}, { ...putMutation, pathClaim: { leaf: claim.leaf, ancestors: ancestors(64) } }),
    'bounded ancestors required',
  ],
  [
    'a file that is its own folder',
    request({}, { ...putMutation, pathClaim: { leaf: claim.leaf, ancestors: [claim.leaf] } }),
    'duplicate commitment',
  ],
  [
    'a revision that is yet to come',
    request({ expectedRevision: 3 }, { ...putMutation, object: { kind: 'revision', revision: 4 } }),
    'mutation.object.revision (integer outside allowed range)',
  ],
  ['a null mutation', request({ mutation: null }), 'unsupported mutation'],
])('a request with %s is refused', (_name, value, message) => {
  expect(() => parseMutationRequest(value, ENGINE_LIMITS)).toThrow(message)
})

test('only the one Base64 text of some bytes is accepted', () => {
  const longest = `${'A'.repeat(43_691)}=`
  for (const text of ['AAA=', 'AA==', 'AAAA', longest]) expect(requireCanonicalBase64(text, 32_768)).toBe(text)
  for (const text of ['', 'AAB=', 'AB==', 'AAA', 'A===', 'A-A=', 'A'.repeat(43_692), `${longest}AAAA`]) {
    expect(() => requireCanonicalBase64(text, 32_768), text.slice(-8)).toThrow('bounded canonical base64 required')
  }
})

test('a receipt must belong to the request and agree with itself', () => {
  const pending = { scope, operationId: uuid(1), requestDigest: hash('request'), expectedRevision: 4 }
  const { expectedRevision: _, ...common } = { protocol, ...pending }
  const rejected = { ...common, outcome: 'rejected', reason: 'stale_revision', currentRevision: 9, requiredEpoch: 2 }
  expect(parseReceipt({ ...common, outcome: 'accepted', revision: 5 }, pending)).toMatchObject({ revision: 5 })
  expect(parseReceipt(rejected, pending)).toEqual(rejected)
  expect(parseReceipt({ ...rejected, reason: 'epoch_mismatch', requiredEpoch: 3 }, pending)).toBeTruthy()
  for (const [value, message] of [
    [{ ...common, outcome: 'accepted', revision: 4 }, 'acceptance must follow its parent'],
    [{ ...rejected, requiredEpoch: 3 }, 'inconsistent rejection epoch'],
    [{ ...rejected, reason: 'epoch_mismatch' }, 'inconsistent rejection epoch'],
    [{ ...rejected, reason: 'other' }, 'unsupported receipt outcome'],
    [{ ...rejected, requestDigest: hash('other') }, 'response does not match pending request'],
    [{ ...rejected, scope: { ...scope, epoch: 3 } }, 'response belongs to another binding'],
  ] as const) {
    expect(() => parseReceipt(value, pending)).toThrow(message)
  }
})

test('a page of changes covers all revisions after the cursor', () => {
  const page = (afterCursor: number, headRevision: number, changes: object[]) => {
    const throughCursor = afterCursor + changes.length
    const hasMore = throughCursor < headRevision
    return { protocol, scope, afterCursor, throughCursor, headRevision, minCursor: 0, hasMore, changes }
  }
  const parse = (value: unknown, afterCursor: number, limit: number) =>
    parseChangesPage(value, { scope, afterCursor, limit }, ENGINE_LIMITS)

  expect(parse(page(3, 3, []), 3, 100).changes).toEqual([])
  expect(parse(page(1, 9, [put(2), deletion(3, 2, uuid(2))]), 1, 2).hasMore).toBe(true)
  for (const [value, message] of [
    [page(1, 9, [put(2), put(3)]), 'missing or excessive coverage'],
    [{ ...page(1, 3, [put(2), put(3)]), hasMore: true }, 'inconsistent page boundary'],
    [page(1, 3, [put(3), put(2)]), 'noncontiguous coverage'],
    [page(1, 3, [put(2), put(3, { operationId: uuid(2) })]), 'duplicate operation'],
    [page(1, 3, [put(2), deletion(3, 1, uuid(2))]), 'inconsistent item ancestry'],
    [page(2, 3, [put(3)]), 'response does not match requested cursor'],
  ] as const) {
    expect(() => parse(value, 1, 100), message).toThrow(message)
  }
})

test('a checkpoint lists each item once, deleted ones with their last content', () => {
  const page = (items: object[], more: object = {}) => ({
    protocol,
    scope,
    headRevision: 9,
    afterItemId: '',
    throughItemId: (items.at(-1) as { head: { itemId: string } } | undefined)?.head.itemId ?? '',
    totalItems: items.length,
    hasMore: false,
    items,
    ...more,
  })
  const parse = (value: unknown) =>
    parseCheckpointPage(value, { scope, headRevision: 9, afterItemId: '', limit: 50 }, ENGINE_LIMITS)
  const kept = { head: put(2), lastPut: null }
  const deleted = { head: deletion(5, 4, uuid(3)), lastPut: put(3) }

  expect(parse(page([])).items).toEqual([])
  expect(parse(page([kept, deleted])).items).toEqual([kept, deleted])
  for (const value of [
    page([deleted, kept]),
    page([{ ...deleted, lastPut: null }]),
    page([{ ...deleted, lastPut: put(6, { itemId: uuid(3) }) }]),
    page([{ ...deleted, lastPut: put(4) }]),
    page([kept], { totalItems: 2 }),
    page([kept], { totalItems: 2, hasMore: true }),
    page([kept], { headRevision: 8 }),
  ]) {
    expect(() => parse(value)).toThrow('checkpoint (invalid or changed snapshot)')
  }
})

test('a service may lower the limits, not raise them', () => {
  const descriptor = { protocol, accountId: 'ada', scope, headRevision: 4, minCursor: 0, enabled: true }
  const parse = (more: object) =>
    parseServiceDescriptor({ ...descriptor, limits: ENGINE_LIMITS, ...more }, 'ada', scope.vaultId)
  expect(parse({ scope: { ...scope, epoch: 7 } }).scope.epoch).toBe(7)
  for (const limits of [
    { ...ENGINE_LIMITS, maxCiphertextBytes: 10_485_789 },
    { ...ENGINE_LIMITS, maxMetadataBytes: 32_769 },
  ]) {
    expect(() => parse({ limits })).toThrow('invalid service descriptor')
  }
  expect(() => parse({ minCursor: 5 })).toThrow('invalid service descriptor')
  expect(() => parse({ accountId: 'eve' })).toThrow('invalid service descriptor')
  expect(() => parse({ scope: { ...scope, vaultId: randomUUID() } })).toThrow('different vault')
})

test('the list of cloud vaults holds those of the older engine, too', () => {
  const figures = { createdAt: 1, fileCount: 0, sizeBytes: 0 }
  const vault = {
    id: uuid(1),
    name: 'Notes',
    ...figures,
    engine: 'foundation',
    epoch: 1,
    headRevision: 0,
    enabled: true,
  }
  const legacy = {
    ...vault,
    id: uuid(2),
    name: ' old ',
    engine: 'legacy',
    epoch: null,
    headRevision: null,
    enabled: false,
  }
  const parse = (...vaults: object[]) => parseVaultCatalogue({ protocol, accountId: 'ada', vaults }, 'ada')
  expect(parse(vault, legacy).vaults).toEqual([vault, legacy])
  for (const vaults of [
    [vault, vault],
    [{ ...legacy, enabled: true }],
    [{ ...vault, name: 'Notes ' }],
    [{ ...vault, more: 1 }],
  ]) {
    expect(() => parse(...vaults)).toThrow('invalid catalogue or creation')
  }
  expect(['a'.repeat(128), '𝒜'.repeat(64)].every(validateVaultName)).toBe(true)
  expect(['a'.repeat(129), 'a\n', '\ud835', ''].some(validateVaultName)).toBe(false)
})

test('the id of a new cloud vault is that of its creation', () => {
  const creation = { operationId: uuid(1), name: 'My "notes"' }
  const answer = {
    protocol,
    accountId: 'ada',
    ...creation,
    vaultId: `vault_${uuid(1).replaceAll('-', '')}`,
    createdAt: 1,
  }
  expect(parseVaultCreation(answer, 'ada', creation).vaultId).toBe(answer.vaultId)
  expect(() => parseVaultCreation({ ...answer, vaultId: uuid(1) }, 'ada', creation)).toThrow('invalid catalogue')
})

test('damaged objects are reported in the order of their revisions', () => {
  const issue = (revision: number) => ({
    revision,
    itemId: uuid(revision),
    ciphertextBytes: 28,
    ciphertextSha256: hash('x'),
    reason: 'missing',
  })
  const page = (revisions: number[], hasMore = false) => {
    const throughRevision = revisions.at(-1) ?? 1
    return { protocol, scope, afterRevision: 1, throughRevision, unresolved: 5, hasMore, issues: revisions.map(issue) }
  }
  const parse = (value: unknown) => parseIntegrityPage(value, scope, 1, 2, 100)
  expect(parse(page([2, 4], true)).issues).toHaveLength(2)
  expect(parse(page([])).throughRevision).toBe(1)
  for (const value of [page([2], true), page([4, 2]), page([1]), page([2, 3, 4])]) {
    expect(() => parse(value)).toThrow('invalid integrity page')
  }
})
