import type { Scope, TransactionScope } from '#shared/database/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { LONGEST_SYNC_TEXT } from '#shared/sync/sync-size.ts'

export type StageSlot = 'setup-local' | 'setup-remote' | 'observation'

export interface StageHandle {
  id: string
  slot: StageSlot
}

export interface StagedEntry {
  key: string
  /** Identifies the data that was encrypted. If it has changed, the entry has to be staged again. */
  source: string
  itemId: string
}

/** A staged entry with its encrypted capture. */
export interface SealedEntry extends StagedEntry {
  capture: string
}

export type CaptureStaging = ReturnType<typeof createCaptureStaging>

const LONGEST_KEY = 4096
const LONGEST_ITEM_ID = 256

export function assertStage(condition: unknown): asserts condition {
  if (!condition) throw new Error('Sync staging: stale-or-invalid-stage')
}

/**
 * Stores encrypted captures while many files are read or downloaded, so that an interrupted preparation can continue.
 * Each slot holds one stage, which is identified by its manifest.
 */
export function createCaptureStaging(db: TransactionScope) {
  async function assertCurrent(stage: StageHandle, tx: Scope = db): Promise<void> {
    const rows = await tx.query('SELECT 1 FROM sf_capture_stages WHERE slot=? AND id=?', [stage.slot, stage.id])
    assertStage(rows.length === 1)
  }

  async function stored(slot: StageSlot) {
    const [stage] = await db.query<{ id: string; manifest_json: string }>(
      'SELECT id, manifest_json FROM sf_capture_stages WHERE slot=?',
      [slot],
    )
    return stage
  }

  return {
    manifest: async (slot: StageSlot): Promise<string | null> => (await stored(slot))?.manifest_json ?? null,

    async existing(slot: StageSlot): Promise<StageHandle | null> {
      const [stage] = await db.query<{ id: string }>('SELECT id FROM sf_capture_stages WHERE slot=?', [slot])
      return stage ? { id: stage.id, slot } : null
    },

    /** Keeps the slot's stage if its manifest is the same. Otherwise replaces it. */
    async begin(slot: StageSlot, manifest: string, tx: Scope = db): Promise<StageHandle> {
      assertStage(manifest.length <= LONGEST_SYNC_TEXT)
      const id = sha256Hex(JSON.stringify([slot, manifest]))
      await tx.transaction(async (inner) => {
        const current = await inner.query('SELECT 1 FROM sf_capture_stages WHERE slot=? AND id=?', [slot, id])
        if (current.length > 0) return
        await inner.run('DELETE FROM sf_capture_stages WHERE slot=?', [slot])
        await inner.run('INSERT INTO sf_capture_stages (slot, id, manifest_json) VALUES (?,?,?)', [slot, id, manifest])
      })
      return { id, slot }
    },

    assert: assertCurrent,

    /** Returns all entries of a stage by their keys. */
    async entries(stage: StageHandle, tx: Scope = db): Promise<Map<string, StagedEntry>> {
      await assertCurrent(stage, tx)
      const rows = await tx.query<StagedEntry>(
        'SELECT capture_key AS key, source_key AS source, item_id AS itemId FROM sf_staged_captures WHERE stage_id=?',
        [stage.id],
      )
      return new Map(rows.map((entry) => [entry.key, entry]))
    },

    async read(stage: StageHandle, { key, source, itemId }: StagedEntry, tx: Scope = db): Promise<string> {
      const [row] = await tx.query<{ capture_json: string }>(
        `SELECT c.capture_json FROM sf_capture_stages s JOIN sf_staged_captures c ON c.stage_id=s.id
        WHERE s.slot=? AND s.id=? AND c.capture_key=? AND c.source_key=? AND c.item_id=?`,
        [stage.slot, stage.id, key, source, itemId],
      )
      assertStage(row)
      return row.capture_json
    },

    async put(stage: StageHandle, captures: readonly SealedEntry[]): Promise<void> {
      for (const { key, source, itemId } of captures) {
        assertStage(key.length <= LONGEST_KEY && source.length <= LONGEST_KEY && itemId.length <= LONGEST_ITEM_ID)
      }
      await db.transaction(async (tx) => {
        await assertCurrent(stage, tx)
        tx.finish(
          captures.map(({ key, source, itemId, capture }) => ({
            sql: `INSERT INTO sf_staged_captures (stage_id, capture_key, source_key, item_id, capture_json)
            VALUES (?,?,?,?,?) ON CONFLICT (stage_id, capture_key) DO UPDATE SET
              source_key=excluded.source_key, item_id=excluded.item_id, capture_json=excluded.capture_json`,
            params: [stage.id, key, source, itemId, capture],
          })),
        )
      })
    },

    /** Deletes the stage and its captures. */
    async finish(stage: StageHandle, tx: Scope = db): Promise<void> {
      const { changes } = await tx.run('DELETE FROM sf_capture_stages WHERE slot=? AND id=?', [stage.slot, stage.id])
      assertStage(changes === 1)
    },
  }
}
