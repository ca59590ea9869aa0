import { randomBytes, randomUUID } from 'node:crypto'
import { MAX_METADATA_BYTES, type MutationRequest, mutationRequest, PROTOCOL, sha256 } from './messages.ts'
import type { publications } from './publications.ts'
import type { Storage, StoredRevision, StoredVault } from './storage.ts'

type Publications = ReturnType<typeof publications>

const COLUMNS = {
  content: ['object', 'sha256', 'bytes'],
  metadata: ['metadata'],
  file: ['object', 'sha256', 'bytes', 'metadata', 'pathClaim'],
} as const
type Part = keyof typeof COLUMNS

/**
 * Lets the service show and answer what is not so, as one that lies, or one that was damaged or restored from a backup. Most
 * lies are about the newest version of a file; `type` picks captures, settings and attachments instead.
 */
export function serviceLies(storage: Storage, honest: Publications) {
  const refusals: string[] = []
  let isForgetful = false

  const newest = (vault: string, type = 'file') => {
    const sql =
      "SELECT * FROM revisions WHERE vault = ? AND itemType = ? AND kind = 'put' ORDER BY revision DESC LIMIT 1"
    return storage.row<StoredRevision>(sql, vault, type)!
  }
  const head = (vault: string) =>
    storage.row<{ head: number }>('SELECT MAX(revision) AS head FROM revisions WHERE vault = ?', vault)!.head
  const replace = ({ vault, revision }: StoredRevision, part: Part, by: Partial<StoredRevision>) => {
    for (const column of COLUMNS[part]) {
      storage.run(`UPDATE revisions SET ${column} = ? WHERE vault = ? AND revision = ?`, by[column], vault, revision)
    }
  }
  const setHead = (vault: string, itemId: string) => {
    const sql = 'SELECT * FROM revisions WHERE vault = ? AND itemId = ? ORDER BY revision DESC LIMIT 1'
    const row = storage.row<StoredRevision>(sql, vault, itemId)
    storage.run('DELETE FROM items WHERE vault = ? AND id = ?', vault, itemId)
    storage.run('DELETE FROM commitments WHERE vault = ? AND itemId = ?', vault, itemId)
    if (!row) return
    const item = [vault, itemId, row.itemType, row.revision, row.kind, row.bytes ?? 0]
    storage.run('INSERT INTO items VALUES (?, ?, ?, ?, ?, ?)', ...item)
    if (row.pathClaim === null) return
    const { leaf, ancestors } = JSON.parse(row.pathClaim) as { leaf: string; ancestors: string[] }
    for (const [value, isLeaf] of [[leaf, 1], ...ancestors.map((ancestor) => [ancestor, 0])]) {
      storage.run('INSERT INTO commitments VALUES (?, ?, ?, ?)', vault, value, itemId, isLeaf)
    }
  }

  const refuse = (vault: StoredVault, body: Buffer) => {
    const reason = refusals.shift()
    if (!reason) return null
    const text = body.toString()
    const { scope, operationId, itemId } = mutationRequest.parse(JSON.parse(text)) as MutationRequest
    const sql = 'SELECT revision FROM items WHERE vault = ? AND id = ?'
    return {
      protocol: PROTOCOL,
      scope,
      operationId,
      requestDigest: sha256(text),
      outcome: 'rejected',
      reason,
      currentRevision: storage.row<{ revision: number }>(sql, vault.id, itemId)?.revision ?? 0,
      requiredEpoch: vault.epoch + Number(reason === 'epoch_mismatch'),
    }
  }

  const publishing = {
    ...honest,
    publish(vault: StoredVault, body: Buffer): object {
      const refusal = refuse(vault, body)
      if (refusal) return refusal
      const receipt = honest.publish(vault, body)
      if (isForgetful) lies.loseLast(vault.id)
      isForgetful = false
      return receipt
    },
  }

  const lies = {
    /** Shows the first version of each file once more, as the newest, also of deleted ones. */
    showFirstVersions(vault: string) {
      const sql = `SELECT * FROM revisions WHERE vault = ? AND itemType = 'file' AND kind = 'put' AND parentRevision = 0
        ORDER BY revision`
      for (const first of storage.rows<StoredRevision>(sql, vault)) {
        const { revision: parentRevision } = storage.row<StoredRevision>(
          'SELECT revision FROM items WHERE vault = ? AND id = ?',
          vault,
          first.itemId,
        )!
        const again = { ...first, parentRevision, revision: head(vault) + 1, operationId: randomUUID() }
        const columns = Object.keys(again)
        const values = columns.map((column) => `@${column}`).join()
        storage.run(`INSERT INTO revisions (${columns.join()}) VALUES (${values})`, again)
        setHead(vault, first.itemId)
      }
    },
    /** Gives the newest version a part of the one before it. */
    mixWithOlder(vault: string, part: Part, type?: string) {
      const version = newest(vault, type)
      const sql = 'SELECT * FROM revisions WHERE vault = ? AND revision = ?'
      replace(version, part, storage.row<StoredRevision>(sql, vault, version.parentRevision)!)
    },
    /** Gives the newest version a part of another item. */
    mixWithAnother(vault: string, part: Part, type?: string) {
      const version = newest(vault, type)
      const sql = `SELECT * FROM revisions WHERE vault = ? AND itemId <> ? AND itemType = ? AND kind = 'put' LIMIT 1`
      replace(version, part, storage.row<StoredRevision>(sql, vault, version.itemId, version.itemType)!)
    },
    damageMetadata(vault: string, type?: string) {
      replace(newest(vault, type), 'metadata', { metadata: randomBytes(MAX_METADATA_BYTES / 64).toString('base64') })
    },
    /** Loses the newest version of all, with the receipt, as when the disk of the service fails. */
    loseLast(vault: string) {
      const sql = 'SELECT * FROM revisions WHERE vault = ? AND revision = ?'
      const { itemId, operationId, revision } = storage.row<StoredRevision>(sql, vault, head(vault))!
      storage.run('DELETE FROM revisions WHERE vault = ? AND revision = ?', vault, revision)
      storage.run('DELETE FROM operations WHERE vault = ? AND id = ?', vault, operationId)
      setHead(vault, itemId)
    },
    /** The next publication gets a receipt, but nothing is stored. */
    forgetNext() {
      isForgetful = true
    },
    /** The next publications are refused, each for its reason. */
    refuseNext(...reasons: string[]) {
      refusals.push(...reasons)
    },
    refuseNone() {
      refusals.length = 0
    },
  }
  return { publishing, lies }
}

export type LyingPublications = ReturnType<typeof serviceLies>['publishing']
