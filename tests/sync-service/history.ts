import { PROTOCOL, sha256 } from './messages.ts'
import { notFound, Refusal } from './refusal.ts'
import type { Storage, StoredRevision, StoredVault } from './storage.ts'

const changeOf = (row: StoredRevision) => {
  const { revision, itemId, itemType, parentRevision, operationId, kind } = row
  const change = { revision, itemId, itemType, parentRevision, operationId, kind }
  if (kind === 'delete') return change
  return {
    ...change,
    ciphertextBytes: row.bytes,
    ciphertextSha256: row.sha256,
    metadataCiphertext: row.metadata,
    pathClaim: row.pathClaim === null ? null : (JSON.parse(row.pathClaim) as unknown),
  }
}

const retired = () => new Refusal(410, 'history_retired')

/** What devices read of a vault, and the contents that the service lost and gets back from them. */
export function vaultHistory(storage: Storage, headRevision: (vault: string) => number) {
  const put = (vault: string, itemId: string, revision: number) => {
    const sql = `SELECT * FROM revisions WHERE vault = ? AND revision = ? AND itemId = ? AND kind = 'put'`
    const row = storage.row<StoredRevision>(sql, vault, revision, itemId)
    if (!row) throw notFound()
    if (row.retired) throw retired()
    return row
  }
  const scopeOf = ({ id, epoch }: StoredVault) => ({ vaultId: id, epoch })

  return {
    changes(vault: StoredVault, cursor: number, limit: number) {
      const head = headRevision(vault.id)
      if (cursor < vault.minCursor) throw new Refusal(409, 'rejoin_required')
      if (cursor > head) throw new Refusal(400, 'invalid_request', 'a cursor beyond the last revision')
      const sql = 'SELECT * FROM revisions WHERE vault = ? AND revision > ? ORDER BY revision LIMIT ?'
      const changes = storage.rows<StoredRevision>(sql, vault.id, cursor, limit).map(changeOf)
      const throughCursor = cursor + changes.length
      return {
        protocol: PROTOCOL,
        scope: scopeOf(vault),
        afterCursor: cursor,
        throughCursor,
        headRevision: head,
        minCursor: vault.minCursor,
        hasMore: throughCursor < head,
        changes,
      }
    },

    /** Every item as it was at a revision, which later changes don't disturb. */
    checkpoint(vault: StoredVault, head: number, afterItemId: string, limit: number) {
      if (head > headRevision(vault.id)) throw new Refusal(400, 'invalid_request', 'a revision that is still to come')
      if (head < vault.minCursor) throw retired()
      const { totalItems } = storage.row<{ totalItems: number }>(
        'SELECT COUNT(DISTINCT itemId) AS totalItems FROM revisions WHERE vault = ? AND revision <= ?',
        vault.id,
        head,
      )!
      const found = storage.rows<{ revision: number }>(
        `SELECT MAX(revision) AS revision FROM revisions WHERE vault = ? AND itemId > ? AND revision <= ?
         GROUP BY itemId ORDER BY itemId LIMIT ?`,
        vault.id,
        afterItemId,
        head,
        limit + 1,
      )
      const items = found.slice(0, limit).map(({ revision }) => {
        const sql = 'SELECT * FROM revisions WHERE vault = ? AND revision = ?'
        const row = storage.row<StoredRevision>(sql, vault.id, revision)!
        const lastPut =
          row.kind === 'delete' &&
          storage.row<StoredRevision>(
            `SELECT * FROM revisions WHERE vault = ? AND itemId = ? AND revision < ? AND kind = 'put'
             ORDER BY revision DESC LIMIT 1`,
            vault.id,
            row.itemId,
            revision,
          )
        return { head: changeOf(row), lastPut: lastPut ? changeOf(lastPut) : null }
      })
      return {
        protocol: PROTOCOL,
        scope: scopeOf(vault),
        headRevision: head,
        afterItemId,
        throughItemId: items.at(-1)?.head.itemId ?? afterItemId,
        totalItems,
        hasMore: found.length > limit,
        items,
      }
    },

    integrity(vault: StoredVault, afterRevision: number, limit: number) {
      const sql = `SELECT * FROM revisions WHERE vault = ? AND kind = 'put' AND retired = 0 ORDER BY revision`
      const all = storage.rows<StoredRevision>(sql, vault.id).flatMap((row) => {
        const bytes = storage.objectBytes(vault.id, row.object!)
        if (bytes === row.bytes) return []
        const { revision, itemId, bytes: ciphertextBytes, sha256: ciphertextSha256 } = row
        const reason = bytes === null ? 'missing' : 'size_mismatch'
        return [{ revision, itemId, ciphertextBytes, ciphertextSha256, reason }]
      })
      const later = all.filter(({ revision }) => revision > afterRevision)
      const issues = later.slice(0, limit)
      return {
        protocol: PROTOCOL,
        scope: scopeOf(vault),
        afterRevision,
        throughRevision: issues.at(-1)?.revision ?? afterRevision,
        unresolved: all.length,
        hasMore: later.length > limit,
        issues,
      }
    },

    download(vault: string, itemId: string, revision: number) {
      const { object } = put(vault, itemId, revision)
      if (storage.objectBytes(vault, object!) === null) throw new Refusal(404, 'referenced_object_missing')
      return storage.readObject(vault, object!)
    },
    restore(vault: string, itemId: string, revision: number, bytes: Buffer) {
      const row = put(vault, itemId, revision)
      if (bytes.length !== row.bytes || sha256(bytes) !== row.sha256) throw new Refusal(400, 'ciphertext_mismatch')
      storage.writeObject(vault, row.object!, bytes)
      return { state: 'restored' }
    },

    /** Loses the content of a revision, or all but its first bytes. */
    loseObject(vault: string, revision: number, bytesLeft: number | null) {
      const sql = 'SELECT object FROM revisions WHERE vault = ? AND revision = ?'
      const object = storage.row<{ object: string | null }>(sql, vault, revision)?.object
      if (!object) throw new Error(`Revision ${revision} has no content.`)
      if (bytesLeft === null) storage.removeObject(vault, object)
      else storage.shortenObject(vault, object, bytesLeft)
    },
    /**
     * Deletes the contents of all but the newest version of each item. From then on, the service returns only newer
     * changes.
     */
    retire(vault: string) {
      const current = 'SELECT revision FROM items WHERE vault = ?'
      const gone = storage.rows<{ object: string }>(
        `SELECT object FROM revisions WHERE vault = ? AND object IS NOT NULL
         EXCEPT SELECT object FROM revisions WHERE vault = ? AND revision IN (${current})`,
        vault,
        vault,
        vault,
      )
      storage.run(`UPDATE revisions SET retired = 1 WHERE vault = ? AND revision NOT IN (${current})`, vault, vault)
      storage.run('UPDATE vaults SET minCursor = ? WHERE id = ?', headRevision(vault), vault)
      for (const { object } of gone) storage.removeObject(vault, object)
    },
  }
}
