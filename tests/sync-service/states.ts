import { z } from 'zod'
import type { BlobStore, VaultEvent } from './blobs.ts'
import { anyBase64 } from './messages.ts'
import { check } from './refusal.ts'
import type { Storage } from './storage.ts'

const ENTITIES_OF_A_PAGE = 20

const push = z.strictObject({
  vaultId: z.string(),
  entities: z.array(
    z.strictObject({ key: z.string().min(1), ciphertextB64: anyBase64(), updatedAt: z.number().int().min(0) }),
  ),
})

/** Settings and captures of a vault: of each, the one changed last. */
export function stateStore(storage: Storage, blobs: BlobStore, tell: (vault: string, event: VaultEvent) => void) {
  const head = (vault: string) =>
    storage.row<{ head: number }>('SELECT COALESCE(MAX(cursor), 0) AS head FROM states WHERE vault = ?', vault)!.head
  return {
    push(account: string, body: unknown) {
      const { vaultId, entities } = check(push, body)
      blobs.vaultOf(account, vaultId)
      let pushed = 0
      for (const { key, ciphertextB64, updatedAt } of entities) {
        const known = storage.row<{ updatedAt: number }>(
          'SELECT updatedAt FROM states WHERE vault = ? AND key = ?',
          vaultId,
          key,
        )
        if (known && known.updatedAt >= updatedAt) continue
        const cursor = head(vaultId) + 1
        storage.run(
          'INSERT OR REPLACE INTO states VALUES (?, ?, ?, ?, ?)',
          vaultId,
          key,
          ciphertextB64,
          updatedAt,
          cursor,
        )
        pushed++
      }
      const cursor = head(vaultId)
      if (pushed) tell(vaultId, { type: 'state_changed', cursor })
      return { pushed, cursor }
    },
    pull(account: string, vaultId: string, since: number) {
      blobs.vaultOf(account, vaultId)
      const last = head(vaultId)
      if (since > last) return { entities: [], cursor: last, hasMore: false, resyncRequired: true }
      const rows = storage.rows<{ cursor: number }>(
        'SELECT key, ciphertext AS ciphertextB64, updatedAt, cursor FROM states WHERE vault = ? AND cursor > ? ORDER BY cursor LIMIT ?',
        vaultId,
        since,
        ENTITIES_OF_A_PAGE + 1,
      )
      const entities = rows.slice(0, ENTITIES_OF_A_PAGE)
      const hasMore = rows.length > entities.length
      return { entities, cursor: hasMore ? entities.at(-1)!.cursor : last, hasMore }
    },
  }
}

export type StateStore = ReturnType<typeof stateStore>
