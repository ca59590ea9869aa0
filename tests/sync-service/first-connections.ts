import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { blobId, type BlobStore } from './blobs.ts'
import { anyBase64, digest, MAX_CIPHERTEXT_BYTES, sha256 } from './messages.ts'
import { check, notFound, Refusal } from './refusal.ts'
import type { Storage } from './storage.ts'

const LEASE_MS = 150_000
const BATCH_MS = 3_600_000
const PROTOCOL = 'initial_upload_v1'

interface Lease {
  vault: string
  token: string
  cursor: number
  digest: string
  expiresAt: number
}

interface Batch {
  vault: string
  id: string
  operation: string
  handle: string
  state: 'prepared' | 'committed' | 'aborted' | 'expired'
  request: string
  lease: string | null
  expiresAt: number
  receipt: string | null
}

const count = z.number().int().min(0)
const execution = z.strictObject({
  expectedManifestCursor: count,
  expectedManifestSnapshotDigest: digest,
  remoteDigest: digest.optional(),
  executionToken: z.string().min(16).optional(),
})
const preparation = z.strictObject({
  protocol: z.literal(PROTOCOL),
  setupMode: z.enum(['upload_only_v1', 'merge_safe_v1']),
  clientOperationId: z.string().min(8),
  handleToken: z.string().min(32),
  expectedManifestCursor: count,
  manifestSnapshotDigest: digest,
  remoteDigest: digest,
  itemManifestDigest: digest,
  expectedItemCount: count.min(1),
  expectedBytes: count.min(1),
})
const stagedItem = z.strictObject({
  ordinal: count,
  ciphertextB64: anyBase64(MAX_CIPHERTEXT_BYTES),
  encryptedMetadataB64: anyBase64(),
  pathFingerprint: digest,
  ciphertextDigest: digest,
  metadataDigest: digest,
  sourceCommitment: digest,
  sourceBytes: count,
})
type StagedItem = z.infer<typeof stagedItem> & { blobId: string }

const conflict = (message: string) => new Refusal(409, 'conflict', message)

/** A new connection's first sync: a lease that keeps other writers away, and an upload of which all or nothing counts. */
export function firstConnections(storage: Storage, blobs: BlobStore) {
  const leaseOf = (vault: string) =>
    storage.row<Lease>('SELECT * FROM leases WHERE vault = ? AND expiresAt > ?', vault, Date.now())
  const describe = ({ token, cursor, digest: approved, expiresAt }: Lease) => ({
    token,
    approvedManifestCursor: cursor,
    approvedManifestSnapshotDigest: approved,
    expiresAt,
  })
  function requireSnapshot(account: string, vaultId: string, cursor: number, snapshot: string): void {
    const vault = blobs.vaultOf(account, vaultId)
    if (vault.cursor !== cursor || blobs.snapshotDigest(vault) !== snapshot) throw conflict('The manifest has moved.')
  }
  function heldLease(account: string, vault: string, token?: string): Lease {
    blobs.vaultOf(account, vault)
    const lease = leaseOf(vault)
    if (!lease || lease.token !== token) throw conflict('This lease has ended.')
    return lease
  }

  const itemsOf = ({ id }: Batch) =>
    storage
      .rows<{ item: string }>('SELECT item FROM batchItems WHERE batch = ? ORDER BY ordinal', id)
      .map(({ item }) => JSON.parse(item) as StagedItem)

  const stagedOrdinals = ({ id }: Batch) =>
    storage
      .rows<{ ordinal: number }>('SELECT ordinal FROM batchItems WHERE batch = ? ORDER BY ordinal', id)
      .map(({ ordinal }) => ordinal)

  function statusOf(batch: Batch) {
    const { id, operation, state, expiresAt, receipt } = batch
    return {
      protocol: PROTOCOL,
      batchId: id,
      clientOperationId: operation,
      state,
      ...(state === 'prepared' && { expiresAt, stagedOrdinals: stagedOrdinals(batch) }),
      ...(receipt && { receipt: JSON.parse(receipt) as object }),
    }
  }

  function find(account: string, vault: string, id: string, handle: string | undefined, by: 'id' | 'operation'): Batch {
    blobs.vaultOf(account, vault)
    storage.run(
      `UPDATE batches SET state = 'expired' WHERE vault = ? AND state = 'prepared' AND expiresAt <= ?`,
      vault,
      Date.now(),
    )
    const batch = storage.row<Batch>(`SELECT * FROM batches WHERE vault = ? AND ${by} = ?`, vault, id)
    if (!batch || batch.handle !== handle) throw notFound()
    return batch
  }
  const end = (batch: Batch, state: Batch['state'], receipt: object | null = null) => {
    const text = receipt && JSON.stringify(receipt)
    storage.run('UPDATE batches SET state = ?, receipt = ? WHERE id = ?', state, text, batch.id)
    storage.run('DELETE FROM batchItems WHERE batch = ?', batch.id)
    return statusOf({ ...batch, state, receipt: text })
  }

  function commit(account: string, batch: Batch) {
    if (batch.state !== 'prepared') return statusOf(batch)
    const request = check(preparation, JSON.parse(batch.request))
    const items = itemsOf(batch)
    const sizes = items.map(({ ciphertextB64 }) => Buffer.from(ciphertextB64, 'base64').length)
    const totalBytes = sizes.reduce((sum, size) => sum + size, 0)
    const manifest = items.map((item, at) => ({
      ordinal: item.ordinal,
      blobId: item.blobId,
      pathFingerprint: item.pathFingerprint,
      sourceCommitment: item.sourceCommitment,
      sourceBytes: item.sourceBytes,
      expectedCiphertextBytes: sizes[at]!,
    }))
    if (
      items.length !== request.expectedItemCount ||
      items.some(({ ordinal }, at) => ordinal !== at) ||
      totalBytes !== request.expectedBytes ||
      sha256(JSON.stringify(manifest)) !== request.itemManifestDigest
    )
      throw conflict('The staged items are not those that were announced.')
    const { expectedManifestCursor: base, manifestSnapshotDigest } = request
    requireSnapshot(account, batch.vault, base, manifestSnapshotDigest)
    blobs.requireLease(batch.vault, batch.lease ?? undefined)
    blobs.requireRoom(account, totalBytes)
    for (const item of items) {
      if (storage.row('SELECT 1 FROM blobs WHERE id = ?', item.blobId)) throw conflict('This blob exists.')
      const ciphertext = Buffer.from(item.ciphertextB64, 'base64')
      blobs.writeVersion(batch.vault, item.blobId, 1, ciphertext, item.encryptedMetadataB64)
    }
    const finalManifestCursor = base + items.length
    const finalManifestSnapshotDigest = blobs.snapshotDigest({ id: batch.vault, cursor: finalManifestCursor })
    if (request.setupMode === 'upload_only_v1') storage.run('DELETE FROM leases WHERE vault = ?', batch.vault)
    else
      storage.run(
        'UPDATE leases SET cursor = ?, digest = ? WHERE vault = ?',
        finalManifestCursor,
        finalManifestSnapshotDigest,
        batch.vault,
      )
    return end(batch, 'committed', {
      protocol: PROTOCOL,
      setupMode: request.setupMode,
      operationId: batch.id,
      baseManifestCursor: base,
      finalManifestCursor,
      itemCount: items.length,
      totalBytes,
      remoteDigest: request.remoteDigest,
      manifestSnapshotDigest,
      itemManifestDigest: request.itemManifestDigest,
      finalManifestSnapshotDigest,
      blobs: manifest.map(({ ordinal, blobId: id, pathFingerprint, expectedCiphertextBytes }) => ({
        ordinal,
        blobId: id,
        pathFingerprint,
        sizeBytes: expectedCiphertextBytes,
        version: 1,
      })),
    })
  }

  return {
    begin(account: string, vault: string, body: unknown) {
      const request = check(execution, body)
      blobs.vaultOf(account, vault)
      const held = leaseOf(vault)
      if (held && held.token === request.executionToken) return describe(held)
      if (held) throw conflict('Another first connection is under way.')
      const { expectedManifestCursor: cursor, expectedManifestSnapshotDigest: snapshot } = request
      requireSnapshot(account, vault, cursor, snapshot)
      const token = request.executionToken ?? randomUUID()
      const lease = { vault, token, cursor, digest: snapshot, expiresAt: Date.now() + LEASE_MS }
      storage.run(
        'INSERT OR REPLACE INTO leases VALUES (?, ?, ?, ?, ?)',
        vault,
        lease.token,
        cursor,
        snapshot,
        lease.expiresAt,
      )
      return describe(lease)
    },
    renew(account: string, vault: string, token?: string) {
      const lease = { ...heldLease(account, vault, token), expiresAt: Date.now() + LEASE_MS }
      storage.run('UPDATE leases SET expiresAt = ? WHERE vault = ?', lease.expiresAt, vault)
      return describe(lease)
    },
    finish(account: string, vault: string, token?: string) {
      heldLease(account, vault, token)
      storage.run('DELETE FROM leases WHERE vault = ?', vault)
      return {}
    },
    expireLeases: () => storage.run('UPDATE leases SET expiresAt = 0'),
    expireBatches: () => storage.run('UPDATE batches SET expiresAt = 0'),

    prepare(account: string, vault: string, body: unknown, lease?: string) {
      const request = check(preparation, body)
      blobs.vaultOf(account, vault)
      const known = storage.row<Batch>(
        'SELECT * FROM batches WHERE vault = ? AND operation = ?',
        vault,
        request.clientOperationId,
      )
      if (known) return statusOf(find(account, vault, known.id, request.handleToken, 'id'))
      blobs.requireLease(vault, lease)
      requireSnapshot(account, vault, request.expectedManifestCursor, request.manifestSnapshotDigest)
      blobs.requireRoom(account, request.expectedBytes)
      const batch: Batch = {
        vault,
        id: randomUUID(),
        operation: request.clientOperationId,
        handle: request.handleToken,
        state: 'prepared',
        request: JSON.stringify(request),
        lease: lease ?? null,
        expiresAt: Date.now() + BATCH_MS,
        receipt: null,
      }
      storage.run('INSERT INTO batches VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)', ...Object.values(batch))
      return statusOf(batch)
    },
    status: (...batch: Parameters<typeof find>) => statusOf(find(...batch)),
    stage(batch: Parameters<typeof find>, id: string, body: unknown) {
      const found = find(...batch)
      if (found.state !== 'prepared') return statusOf(found)
      const item = check(stagedItem, body)
      const isWhole =
        sha256(Buffer.from(item.ciphertextB64, 'base64')) === item.ciphertextDigest &&
        sha256(Buffer.from(item.encryptedMetadataB64, 'base64')) === item.metadataDigest
      if (!isWhole) throw new Refusal(400, 'invalid_request', 'The item does not have its digest.')
      const text = JSON.stringify({ ...item, blobId: check(blobId, id) })
      storage.run('INSERT OR REPLACE INTO batchItems VALUES (?, ?, ?)', found.id, item.ordinal, text)
      return statusOf(found)
    },
    commit: (...batch: Parameters<typeof find>) => commit(batch[0], find(...batch)),
    abort(...batch: Parameters<typeof find>) {
      const found = find(...batch)
      return found.state === 'prepared' ? end(found, 'aborted') : statusOf(found)
    },
  }
}

export type FirstConnections = ReturnType<typeof firstConnections>
