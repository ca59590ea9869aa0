import { digest, type MutationRequest, mutationRequest, sha256, uuid } from './messages.ts'
import { check, checkCanonical, Refusal } from './refusal.ts'
import type { Storage, StoredRevision, StoredVault } from './storage.ts'

interface Candidate {
  id: string
  operation: string
  digest: string
  bytes: number
  sha256: string
  uploaded: number
}

interface Content {
  object: string
  bytes: number
  sha256: string
}

/** The road of a change: reserve a candidate, upload its bytes, publish. Each operation is decided once, for good. */
export function publications(storage: Storage, freeBytes: (account: string) => number) {
  const item = (vault: string, id: string) =>
    storage.row<{ type: string; revision: number; bytes: number }>(
      'SELECT type, revision, bytes FROM items WHERE vault = ? AND id = ?',
      vault,
      id,
    )
  const candidate = (vault: string, id: string) =>
    storage.row<Candidate>('SELECT * FROM candidates WHERE vault = ? AND id = ?', vault, id)

  const decided = (vault: string, operation: string, requestDigest: string) => {
    const sql = 'SELECT digest, receipt FROM operations WHERE vault = ? AND id = ?'
    const known = storage.row<{ digest: string; receipt: string }>(sql, vault, operation)
    if (known && known.digest !== requestDigest) throw new Refusal(409, 'operation_conflict')
    return known && (JSON.parse(known.receipt) as { outcome: 'accepted' | 'rejected' })
  }

  /** Whether another living file lies at this path, within it, or in place of one of its folders. */
  const occupied = (vault: string, itemId: string, { leaf, ancestors }: { leaf: string; ancestors: string[] }) =>
    storage.row(
      `SELECT 1 FROM commitments WHERE vault = @vault AND digest = @leaf AND itemId <> @itemId UNION ALL
       SELECT 1 FROM commitments WHERE vault = @vault AND digest IN (SELECT value FROM json_each(@ancestors))
       AND leaf = 1 AND itemId <> @itemId`,
      { vault, itemId, leaf, ancestors: JSON.stringify(ancestors) },
    ) !== undefined

  const contentOf = (vault: string, request: MutationRequest, requestDigest: string): Content | null => {
    if (request.mutation.kind === 'delete') return null
    const { object } = request.mutation
    if (object.kind === 'candidate') {
      const known = candidate(vault, object.id)
      const usable = known?.uploaded && known.operation === request.operationId && known.digest === requestDigest
      return usable ? { object: known.id, bytes: known.bytes, sha256: known.sha256 } : null
    }
    const earlier = storage.row<StoredRevision>(
      `SELECT * FROM revisions WHERE vault = ? AND revision = ? AND itemId = ? AND kind = 'put' AND retired = 0`,
      vault,
      object.revision,
      request.itemId,
    )
    return earlier && storage.objectBytes(vault, earlier.object!) === earlier.bytes
      ? { object: earlier.object!, bytes: earlier.bytes!, sha256: earlier.sha256! }
      : null
  }

  /** The reasons that need no uploaded bytes. */
  const obstacle = (vault: StoredVault, request: MutationRequest, bytes: number) => {
    const { scope, itemId, itemType, expectedRevision, mutation } = request
    const current = item(vault.id, itemId)
    if (scope.epoch !== vault.epoch) return 'epoch_mismatch'
    if (!vault.enabled) return 'vault_disabled'
    if (current && current.type !== itemType) return 'item_type_mismatch'
    if (expectedRevision !== (current?.revision ?? 0)) return 'stale_revision'
    if (mutation.kind === 'delete') return null
    if (mutation.pathClaim && occupied(vault.id, itemId, mutation.pathClaim)) return 'path_occupied'
    return bytes - (current?.bytes ?? 0) > freeBytes(vault.account) ? 'quota_exceeded' : null
  }

  const conclude = (request: MutationRequest, requestDigest: string, result: object) => {
    const { protocol, scope, operationId } = request
    const receipt = { protocol, scope, operationId, requestDigest, ...result }
    const row = [scope.vaultId, operationId, requestDigest, JSON.stringify(receipt)]
    storage.run('INSERT INTO operations VALUES (?, ?, ?, ?)', ...row)
    return receipt
  }
  const reject = (vault: StoredVault, request: MutationRequest, requestDigest: string, reason: string) => {
    const currentRevision = item(vault.id, request.itemId)?.revision ?? 0
    const { mutation } = request
    if (mutation.kind === 'put' && mutation.object.kind === 'candidate') {
      const known = candidate(vault.id, mutation.object.id)
      if (known?.operation === request.operationId) storage.removeObject(vault.id, known.id)
    }
    return conclude(request, requestDigest, {
      outcome: 'rejected',
      reason,
      currentRevision,
      requiredEpoch: vault.epoch,
    })
  }

  const accept = (vault: string, request: MutationRequest, requestDigest: string, content: Content | null) => {
    const { itemId, itemType, expectedRevision, operationId, mutation } = request
    const head = storage.row<{ next: number }>(
      'SELECT COALESCE(MAX(revision), 0) + 1 AS next FROM revisions WHERE vault = ?',
      vault,
    )!
    const claim = mutation.kind === 'put' ? mutation.pathClaim : null
    const sql = `INSERT INTO revisions VALUES (@vault, @revision, @itemId, @itemType, @parentRevision, @operationId, @kind,
      @bytes, @sha256, @metadata, @pathClaim, @object, 0)`
    storage.run(sql, {
      vault,
      revision: head.next,
      itemId,
      itemType,
      parentRevision: expectedRevision,
      operationId,
      kind: mutation.kind,
      bytes: content?.bytes ?? null,
      sha256: content?.sha256 ?? null,
      metadata: mutation.kind === 'put' ? mutation.metadataCiphertext : null,
      pathClaim: claim && JSON.stringify(claim),
      object: content?.object ?? null,
    })
    const row = [vault, itemId, itemType, head.next, mutation.kind, content?.bytes ?? 0]
    storage.run('INSERT OR REPLACE INTO items VALUES (?, ?, ?, ?, ?, ?)', ...row)
    storage.run('DELETE FROM commitments WHERE vault = ? AND itemId = ?', vault, itemId)
    if (claim) {
      const commit = (value: string, leaf: number) =>
        storage.run('INSERT INTO commitments VALUES (?, ?, ?, ?)', vault, value, itemId, leaf)
      commit(claim.leaf, 1)
      for (const ancestor of claim.ancestors) commit(ancestor, 0)
    }
    return conclude(request, requestDigest, { outcome: 'accepted', revision: head.next })
  }

  const read = (vault: StoredVault, body: Buffer) => {
    const text = body.toString()
    const request = checkCanonical(mutationRequest, text)
    if (request.scope.vaultId !== vault.id) throw new Refusal(400, 'invalid_request', 'names another vault')
    return { request, requestDigest: sha256(text) }
  }

  return {
    receipt: (vault: string, operation: string, requestDigest: string) =>
      decided(vault, check(uuid, operation), requestDigest) ?? null,

    reserve(vault: StoredVault, body: Buffer) {
      const { request, requestDigest } = read(vault, body)
      const { mutation, operationId } = request
      if (mutation.kind === 'delete' || mutation.object.kind !== 'candidate') {
        throw new Refusal(400, 'invalid_request', 'nothing to reserve')
      }
      const receipt = decided(vault.id, operationId, requestDigest)
      if (receipt) return { receipt }
      const { id, ciphertextBytes, ciphertextSha256 } = mutation.object
      const known = candidate(vault.id, id)
      if (known && (known.operation !== operationId || known.digest !== requestDigest)) {
        throw new Refusal(409, 'candidate_conflict')
      }
      const reason = obstacle(vault, request, ciphertextBytes)
      if (reason) return { receipt: reject(vault, request, requestDigest, reason) }
      const row = [vault.id, id, operationId, requestDigest, ciphertextBytes, ciphertextSha256]
      storage.run('INSERT OR IGNORE INTO candidates VALUES (?, ?, ?, ?, ?, ?, 0)', ...row)
      return { candidateId: id, state: known?.uploaded ? 'uploaded' : 'reserved' }
    },

    upload(vault: StoredVault, id: string, operation: unknown, requestDigest: unknown, bytes: Buffer) {
      const receipt = decided(vault.id, check(uuid, operation), check(digest, requestDigest))
      const known = candidate(vault.id, id)
      const announced = known && known.operation === operation && known.digest === requestDigest
      if (!announced || receipt?.outcome === 'rejected') throw new Refusal(409, 'candidate_unavailable')
      if (receipt) return { state: 'published' }
      if (bytes.length !== known.bytes || sha256(bytes) !== known.sha256) throw new Refusal(400, 'ciphertext_mismatch')
      storage.writeObject(vault.id, id, bytes)
      storage.run('UPDATE candidates SET uploaded = 1 WHERE vault = ? AND id = ?', vault.id, id)
      return { state: 'uploaded' }
    },

    publish(vault: StoredVault, body: Buffer) {
      const { request, requestDigest } = read(vault, body)
      const receipt = decided(vault.id, request.operationId, requestDigest)
      if (receipt) return receipt
      const { mutation } = request
      const content = contentOf(vault.id, request, requestDigest)
      const reason = obstacle(vault, request, content?.bytes ?? 0)
      if (reason) return reject(vault, request, requestDigest, reason)
      if (mutation.kind === 'put' && !content) {
        const missing = mutation.object.kind === 'candidate' ? 'candidate_unavailable' : 'object_unavailable'
        return reject(vault, request, requestDigest, missing)
      }
      return accept(vault.id, request, requestDigest, content)
    },
  }
}
