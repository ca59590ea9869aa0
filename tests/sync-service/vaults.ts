import type { BlobStore } from './blobs.ts'
import { MAX_CIPHERTEXT_BYTES, MAX_METADATA_BYTES, PROTOCOL, vaultCreation } from './messages.ts'
import { check, notFound, Refusal } from './refusal.ts'
import type { Storage, StoredVault } from './storage.ts'

const MOST_VAULTS = 3

/** The vaults of the older engine are listed and counted, too. */
export function vaultCatalogue(storage: Storage, blobs: Pick<BlobStore, 'listVaults' | 'deleteVault'>) {
  const headRevision = (vault: string) =>
    storage.row<{ head: number }>('SELECT COALESCE(MAX(revision), 0) AS head FROM revisions WHERE vault = ?', vault)!
      .head
  const size = (vault: string) =>
    storage.row<{ fileCount: number; sizeBytes: number }>(
      `SELECT COUNT(*) FILTER (WHERE type = 'file' AND kind = 'put') AS fileCount, COALESCE(SUM(bytes), 0) AS sizeBytes
       FROM items WHERE vault = ?`,
      vault,
    )!
  const ofAccount = (account: string) =>
    storage.rows<StoredVault>('SELECT * FROM vaults WHERE account = ? AND deleted = 0 ORDER BY createdAt, id', account)
  const clear = (vault: string, ...more: string[]) => {
    for (const table of ['candidates', 'revisions', 'items', 'commitments', ...more]) {
      storage.run(`DELETE FROM ${table} WHERE vault = ?`, vault)
    }
  }
  const drop = (vault: string) => {
    clear(vault, 'operations')
    storage.run('UPDATE vaults SET deleted = 1 WHERE id = ?', vault)
    storage.removeObjects(vault)
  }

  return {
    headRevision,
    count: (account: string) => ofAccount(account).length,
    bytesUsed: (account: string) =>
      [...ofAccount(account).map(({ id }) => size(id)), ...blobs.listVaults(account)].reduce(
        (sum, { sizeBytes }) => sum + sizeBytes,
        0,
      ),

    /** No item opens in another epoch than the one it was sealed for, so the history begins anew. */
    raiseEpoch(vault: string) {
      clear(vault)
      storage.run('UPDATE vaults SET epoch = epoch + 1, minCursor = 0 WHERE id = ?', vault)
    },

    /** Another account's vault is as unknown as one that never was. */
    find(account: string, id: string) {
      const vault = storage.row<StoredVault>('SELECT * FROM vaults WHERE id = ?', id)
      if (!vault || vault.deleted || vault.account !== account) throw notFound()
      return vault
    },

    list: (account: string) => ({
      protocol: PROTOCOL,
      accountId: account,
      vaults: [
        ...ofAccount(account).map(({ id, name, createdAt, epoch, enabled }) => ({
          id,
          name,
          createdAt,
          engine: 'foundation',
          epoch,
          headRevision: headRevision(id),
          enabled: enabled === 1,
          ...size(id),
        })),
        ...blobs.listVaults(account).map(({ id, name, createdAt, fileCount, sizeBytes }) => ({
          id,
          name,
          createdAt,
          engine: 'legacy',
          epoch: null,
          headRevision: null,
          enabled: false,
          fileCount,
          sizeBytes,
        })),
      ],
    }),

    create(account: string, body: unknown) {
      const { operationId, name } = check(vaultCreation, body)
      const id = `vault_${operationId.replaceAll('-', '')}`
      const answer = (createdAt: number) => ({
        protocol: PROTOCOL,
        accountId: account,
        operationId,
        vaultId: id,
        name,
        createdAt,
      })
      const known = storage.row<StoredVault>('SELECT * FROM vaults WHERE id = ?', id)
      if (known?.deleted) throw notFound()
      if (known && (known.account !== account || known.name !== name)) throw new Refusal(409, 'operation_conflict')
      if (known) return answer(known.createdAt)
      const others = [...ofAccount(account), ...blobs.listVaults(account)]
      if (others.length >= MOST_VAULTS) throw new Refusal(409, 'vault_limit')
      if (others.some((other) => other.name === name)) throw new Refusal(409, 'vault_name_exists')
      const now = Date.now()
      storage.run('INSERT INTO vaults (id, account, name, createdAt) VALUES (?, ?, ?, ?)', id, account, name, now)
      return answer(now)
    },

    describe: (vault: StoredVault) => ({
      protocol: PROTOCOL,
      accountId: vault.account,
      scope: { vaultId: vault.id, epoch: vault.epoch },
      headRevision: headRevision(vault.id),
      minCursor: vault.minCursor,
      enabled: vault.enabled === 1,
      limits: { maxCiphertextBytes: MAX_CIPHERTEXT_BYTES, maxMetadataBytes: MAX_METADATA_BYTES },
    }),

    delete: drop,
    deleteAll(account: string) {
      for (const { id } of ofAccount(account)) drop(id)
      for (const { id } of blobs.listVaults(account)) blobs.deleteVault(account, id)
    },
  }
}

export type VaultCatalogue = ReturnType<typeof vaultCatalogue>
