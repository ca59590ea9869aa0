import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { anyBase64, digest, MAX_CIPHERTEXT_BYTES, sha256 } from './messages.ts'
import { check, notFound, Refusal } from './refusal.ts'
import type { Storage } from './storage.ts'

const CAPABILITIES = ['batch_download_v1', 'initial_upload_v1', 'initial_merge_v1']
/** Few, so that clients have to turn the page. */
const ENTRIES_OF_A_PAGE = 20

export interface BlobVault {
  id: string
  account: string
  name: string
  createdAt: number
  cursor: number
  minCursor: number
}

interface Blob {
  id: string
  vault: string
  version: number
  deletedAt: number | null
  purged: number
  cursor: number
  metadata: string
  bytes: number
}

interface BlobVersion {
  version: number
  metadata: string
  bytes: number
  createdAt: number
}

/** The events that the other devices of a vault get. */
export type VaultEvent =
  | { type: 'blob_changed'; blobId: string; version: number; encryptedMetadataB64: string }
  | { type: 'blob_deleted'; blobId: string }
  | { type: 'state_changed'; cursor: number }

const version = z.number().int().min(0)
export const blobId = z.string().regex(/^[\w-]{8,80}$/)
const upload = z.strictObject({
  ciphertextB64: anyBase64(MAX_CIPHERTEXT_BYTES),
  encryptedMetadataB64: anyBase64(),
  prevVersion: version,
  vaultId: z.string(),
  pathFingerprint: digest.optional(),
})
const wanted = z.strictObject({
  protocol: z.literal('batch_download_v1'),
  items: z
    .array(z.object({ blobId, ciphertextBytes: z.number().int() }))
    .min(1)
    .max(64),
})

const conflict = (message: string) => new Refusal(409, 'conflict', message)

function frame(metadata: object, body: Buffer = Buffer.alloc(0)): Buffer {
  const text = Buffer.from(JSON.stringify(metadata))
  const lengths = Buffer.alloc(8)
  lengths.writeUInt32BE(text.length)
  lengths.writeUInt32BE(body.length, 4)
  return Buffer.concat([lengths, text, body])
}

/** Stores one encrypted object for each file, with all its versions. */
export function blobStore(
  storage: Storage,
  quota: (account: string) => { limit: number | null; used: number },
  tell: (vault: string, event: VaultEvent) => void,
) {
  let capabilities = CAPABILITIES

  function vaultOf(account: string, id: string): BlobVault {
    const vault = storage.row<BlobVault>('SELECT * FROM blobVaults WHERE id = ? AND account = ?', id, account)
    if (!vault) throw notFound()
    return vault
  }
  const blobOf = (account: string, id: string) =>
    storage.row<Blob>(
      'SELECT blobs.* FROM blobs JOIN blobVaults ON blobVaults.id = vault WHERE blobs.id = ? AND account = ?',
      id,
      account,
    )
  function knownBlob(account: string, id: string): Blob {
    const blob = blobOf(account, id)
    if (!blob) throw notFound()
    return blob
  }

  const snapshotDigest = ({ id, cursor }: Pick<BlobVault, 'id' | 'cursor'>) => sha256(`${id}\n${cursor}`)

  function nextCursor(vault: string): number {
    storage.run('UPDATE blobVaults SET cursor = cursor + 1 WHERE id = ?', vault)
    return storage.row<{ cursor: number }>('SELECT cursor FROM blobVaults WHERE id = ?', vault)!.cursor
  }

  function requireRoom(account: string, bytes: number): void {
    const { limit, used } = quota(account)
    if (limit === null || used + bytes <= limit) return
    throw new Refusal(413, 'storage_quota_exceeded', 'No room left.', { plan: 'standard', used, limit })
  }

  function requireLease(vault: string, token: string | undefined): void {
    const lease = storage.row<{ token: string }>(
      'SELECT token FROM leases WHERE vault = ? AND expiresAt > ?',
      vault,
      Date.now(),
    )
    if (lease ? lease.token !== token : token !== undefined) throw conflict('Another first connection is under way.')
  }

  const objectOf = (id: string, version: number) => `${id}.${version}`

  function writeVersion(vault: string, id: string, version: number, ciphertext: Buffer, metadata: string): void {
    const bytes = ciphertext.length
    storage.writeObject(vault, objectOf(id, version), ciphertext)
    storage.run('INSERT INTO blobVersions VALUES (?, ?, ?, ?, ?)', id, version, metadata, bytes, Date.now())
    storage.run(
      'INSERT OR REPLACE INTO blobs VALUES (?, ?, ?, NULL, 0, ?, ?, ?)',
      id,
      vault,
      version,
      nextCursor(vault),
      metadata,
      bytes,
    )
    tell(vault, { type: 'blob_changed', blobId: id, version, encryptedMetadataB64: metadata })
  }

  function readVersion({ vault, id }: Blob, version: number): Buffer {
    if (storage.objectBytes(vault, objectOf(id, version)) === null)
      throw new Refusal(404, 'remote_object_missing', 'The stored object is gone.')
    return storage.readObject(vault, objectOf(id, version))
  }

  function purge(blob: Blob): void {
    for (const { version } of storage.rows<BlobVersion>('SELECT * FROM blobVersions WHERE blob = ?', blob.id))
      storage.removeObject(blob.vault, objectOf(blob.id, version))
    storage.run('DELETE FROM blobVersions WHERE blob = ?', blob.id)
    storage.run('UPDATE blobs SET purged = 1 WHERE id = ?', blob.id)
  }
  const trash = (account: string) =>
    storage.rows<Blob>(
      `SELECT blobs.* FROM blobs JOIN blobVaults ON blobVaults.id = vault
       WHERE account = ? AND deletedAt IS NOT NULL AND purged = 0 ORDER BY deletedAt`,
      account,
    )
  function trashed(account: string, id: string): Blob {
    const blob = knownBlob(account, id)
    if (blob.deletedAt === null || blob.purged) throw notFound()
    return blob
  }

  return {
    vaultOf,
    snapshotDigest,
    requireRoom,
    requireLease,
    writeVersion,

    allow(names: string[]) {
      capabilities = names
    },
    retireManifest: (vault: string) => storage.run('UPDATE blobVaults SET minCursor = cursor WHERE id = ?', vault),
    loseBlob: (account: string, id: string) => {
      const { vault, version } = knownBlob(account, id)
      storage.removeObject(vault, objectOf(id, version))
    },
    /** The object is there, but no key opens it. */
    spoilBlob: (account: string, id: string) => {
      const { vault, version } = knownBlob(account, id)
      const bytes = storage.readObject(vault, objectOf(id, version))
      bytes[bytes.length - 1]! ^= 1
      storage.writeObject(vault, objectOf(id, version), bytes)
    },

    manifest(account: string, vaultId: string, since?: number) {
      const vault = vaultOf(account, vaultId)
      const isOutside = since !== undefined && (since > vault.cursor || since < vault.minCursor)
      const rows = isOutside
        ? []
        : storage.rows<Blob>(
            'SELECT * FROM blobs WHERE vault = ? AND cursor > ? ORDER BY cursor LIMIT ?',
            vaultId,
            since ?? 0,
            since === undefined ? -1 : ENTRIES_OF_A_PAGE + 1,
          )
      const hasMore = since !== undefined && rows.length > ENTRIES_OF_A_PAGE
      const entries = hasMore ? rows.slice(0, ENTRIES_OF_A_PAGE) : rows
      return {
        entries: entries.map((blob) => ({
          blobId: blob.id,
          version: blob.version,
          encryptedMetadataB64: blob.metadata,
          ciphertextBytes: blob.bytes,
          deleted: blob.deletedAt !== null,
          cursor: blob.cursor,
        })),
        cursor: hasMore ? entries.at(-1)!.cursor : vault.cursor,
        hasMore,
        manifestSnapshotDigest: snapshotDigest(vault),
        capabilities,
        ...(isOutside && { resyncRequired: true }),
      }
    },

    upload(account: string, id: string, body: unknown, lease?: string) {
      const { ciphertextB64, encryptedMetadataB64, prevVersion, vaultId } = check(upload, body)
      const vault = vaultOf(account, vaultId)
      requireLease(vault.id, lease)
      const known = storage.row<Blob>('SELECT * FROM blobs WHERE id = ?', check(blobId, id))
      if (known && known.vault !== vault.id) throw notFound()
      if (known?.deletedAt != null || (known?.version ?? 0) !== prevVersion) throw conflict('The blob has changed.')
      const ciphertext = Buffer.from(ciphertextB64, 'base64')
      requireRoom(account, ciphertext.length - (known?.bytes ?? 0))
      writeVersion(vault.id, id, prevVersion + 1, ciphertext, encryptedMetadataB64)
      return { version: prevVersion + 1 }
    },

    download(account: string, id: string) {
      const blob = knownBlob(account, id)
      if (blob.deletedAt !== null) throw notFound()
      return { blobId: id, ciphertextB64: readVersion(blob, blob.version).toString('base64'), version: blob.version }
    },

    downloadMany(account: string, vaultId: string, body: unknown) {
      vaultOf(account, vaultId)
      const { items } = check(wanted, body)
      const count = Buffer.alloc(4)
      count.writeUInt32BE(items.length)
      const frames = items.map(({ blobId: id }) => {
        try {
          const blob = knownBlob(account, id)
          if (blob.vault !== vaultId || blob.deletedAt !== null) throw notFound()
          return frame({ blobId: id, status: 'ok', version: blob.version }, readVersion(blob, blob.version))
        } catch (error) {
          if (!(error instanceof Refusal)) throw error
          return frame({ blobId: id, status: 'error', message: error.message, code: error.code, retryable: false })
        }
      })
      return Buffer.concat([Buffer.from('YORVBD01'), count, ...frames])
    },

    delete(account: string, id: string, prevVersion: number, lease?: string) {
      const blob = knownBlob(account, id)
      requireLease(blob.vault, lease)
      if (blob.deletedAt !== null || blob.version !== prevVersion) throw conflict('The blob has changed.')
      storage.run(
        'UPDATE blobs SET version = version + 1, deletedAt = ?, cursor = ? WHERE id = ?',
        Date.now(),
        nextCursor(blob.vault),
        id,
      )
      tell(blob.vault, { type: 'blob_deleted', blobId: id })
      return {}
    },

    versions: (account: string, id: string) => ({
      entries: storage
        .rows<BlobVersion>('SELECT * FROM blobVersions WHERE blob = ? ORDER BY version DESC', knownBlob(account, id).id)
        .map(({ version, metadata, bytes, createdAt }) => ({
          version,
          encryptedMetadataB64: metadata,
          sizeBytes: bytes,
          createdAt,
        })),
    }),
    downloadVersion(account: string, id: string, version: number) {
      const blob = knownBlob(account, id)
      if (!storage.row('SELECT 1 FROM blobVersions WHERE blob = ? AND version = ?', id, version)) throw notFound()
      return { blobId: id, ciphertextB64: readVersion(blob, version).toString('base64'), version }
    },

    trash: (account: string) => ({
      entries: trash(account).map(({ id, metadata, bytes, deletedAt }) => ({
        blobId: id,
        encryptedMetadataB64: metadata,
        sizeBytes: bytes,
        deletedAt,
      })),
    }),
    restore(account: string, id: string) {
      const blob = trashed(account, id)
      const last = storage.row<BlobVersion>(
        'SELECT * FROM blobVersions WHERE blob = ? ORDER BY version DESC LIMIT 1',
        id,
      )!
      requireRoom(account, last.bytes)
      writeVersion(blob.vault, id, blob.version + 1, readVersion(blob, last.version), last.metadata)
      return {}
    },
    purge(account: string, id: string) {
      purge(trashed(account, id))
      return {}
    },
    emptyTrash(account: string) {
      const blobs = trash(account)
      blobs.forEach(purge)
      return { deleted: blobs.length }
    },

    createVault(account: string, body: unknown, others: number) {
      const { name } = check(z.strictObject({ name: z.string().min(1).max(128) }), body)
      if (others >= 3) throw conflict('No more than three cloud vaults.')
      const vault = { id: randomUUID(), name, createdAt: Date.now() }
      storage.run('INSERT INTO blobVaults VALUES (?, ?, ?, ?, 0, 0)', vault.id, account, name, vault.createdAt)
      return { ...vault, fileCount: 0, sizeBytes: 0 }
    },
    renameVault(account: string, id: string, body: unknown) {
      const { name } = check(z.strictObject({ name: z.string().min(1).max(128) }), body)
      storage.run('UPDATE blobVaults SET name = ? WHERE id = ?', name, vaultOf(account, id).id)
      return {}
    },
    listVaults: (account: string) =>
      storage.rows<Pick<BlobVault, 'id' | 'name' | 'createdAt'> & { fileCount: number; sizeBytes: number }>(
        `SELECT id, name, createdAt,
           (SELECT COUNT(*) FROM blobs WHERE vault = blobVaults.id AND deletedAt IS NULL) AS fileCount,
           (SELECT COALESCE(SUM(bytes), 0) FROM blobs WHERE vault = blobVaults.id AND deletedAt IS NULL) AS sizeBytes
         FROM blobVaults WHERE account = ? ORDER BY createdAt, id`,
        account,
      ),
    deleteVault(account: string, id: string) {
      vaultOf(account, id)
      storage.run('DELETE FROM blobVersions WHERE blob IN (SELECT id FROM blobs WHERE vault = ?)', id)
      for (const table of ['blobs', 'leases', 'batches', 'states'])
        storage.run(`DELETE FROM ${table} WHERE vault = ?`, id)
      storage.run('DELETE FROM blobVaults WHERE id = ?', id)
      storage.removeObjects(id)
      return {}
    },
  }
}

export type BlobStore = ReturnType<typeof blobStore>
