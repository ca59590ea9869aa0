import { isAtOrBelow, normalizeSyncPath, pathIdentityKey } from '#shared/paths/index.ts'
import { FoundationAppMoveError, isUuidV4 } from '#shared/sync/binding/index.ts'
import type { AppMove, AppMoveCommand } from '#shared/sync/projections.ts'
import { SYNC_TREE_LIMITS } from '#shared/sync/tree/index.ts'
import { MOST_SYNC_ITEMS } from '#shared/sync/sync-size.ts'
import { getTransactionScope, type IndexDatabase } from '../../database/index.ts'

const TABLE = `
CREATE TABLE IF NOT EXISTS foundation_app_moves (
  ordinal INTEGER PRIMARY KEY AUTOINCREMENT,
  id TEXT NOT NULL UNIQUE,
  binding_id TEXT NOT NULL,
  payload TEXT NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('prepared', 'applied', 'consumed'))
);
CREATE TRIGGER IF NOT EXISTS foundation_app_move_immutable BEFORE UPDATE ON foundation_app_moves
WHEN OLD.state = 'consumed' OR NEW.id <> OLD.id OR NEW.ordinal <> OLD.ordinal OR NEW.binding_id <> OLD.binding_id
  OR NEW.payload <> OLD.payload
BEGIN SELECT RAISE(ABORT, 'Immutable app move'); END;
`

interface Row {
  ordinal: number
  id: string
  payload: string
  state: 'prepared' | 'applied'
}

const refuse = (code: string): never => {
  throw new FoundationAppMoveError(code)
}

const isNormalized = (path: unknown): path is string => {
  try {
    return normalizeSyncPath(path as string) === path
  } catch {
    return false
  }
}

function validateAppMove(value: unknown): AppMove {
  const { id, ordinal, oldRoot, newRoot, state, files } = (value ?? {}) as Partial<AppMove>
  if (!isUuidV4(id) || !Number.isSafeInteger(ordinal) || ordinal! < 0) return refuse('invalid-move')
  if (state !== 'prepared' && state !== 'applied') return refuse('invalid-move')
  if (!isNormalized(oldRoot) || !isNormalized(newRoot)) return refuse('invalid-move-path')
  const [oldKey, newKey] = [pathIdentityKey(oldRoot), pathIdentityKey(newRoot)]
  if (isAtOrBelow(oldKey, newKey) || isAtOrBelow(newKey, oldKey)) return refuse('invalid-move-path')
  if (!Array.isArray(files) || files.length > SYNC_TREE_LIMITS.maxEntries) return refuse('invalid-move-files')
  const keys = new Set<string>()
  const checked = files.map(({ path, bytes, sha256 }) => {
    const isSound =
      isNormalized(path) &&
      isAtOrBelow(path, oldRoot) &&
      Number.isSafeInteger(bytes) &&
      bytes >= 0 &&
      bytes <= SYNC_TREE_LIMITS.maxFileBytes &&
      /^[0-9a-f]{64}$/.test(sha256)
    if (!isSound) refuse('invalid-move-file')
    keys.add(pathIdentityKey(path))
    return { path, bytes, sha256 }
  })
  if (keys.size < checked.length) refuse('duplicate-move-file')
  return { id, ordinal: ordinal!, oldRoot, newRoot, state, files: checked }
}

export type AppMoveJournal = Awaited<ReturnType<typeof openAppMoveJournal>>

/** Renames by the program itself, which the sync engine would otherwise take for deletions and new files. */
export async function openAppMoveJournal({ getDb }: Pick<IndexDatabase, 'getDb'>, bindingId: string) {
  if (!isUuidV4(bindingId)) refuse('invalid-binding')
  const scope = getTransactionScope(getDb())
  await scope.execute(TABLE)

  function parse({ payload, id, ordinal, state }: Row): AppMove {
    let move: AppMove
    try {
      move = JSON.parse(payload) as AppMove
    } catch {
      return refuse('invalid-move')
    }
    if (move?.id !== id) refuse('move-identity-changed')
    return validateAppMove({ ...move, ordinal, state })
  }

  const setState = (db: Pick<typeof scope, 'run'>, id: string, state: 'applied' | 'consumed') =>
    db.run("UPDATE foundation_app_moves SET state=? WHERE binding_id=? AND id=? AND state NOT IN ('consumed', ?)", [
      state,
      bindingId,
      id,
      state,
    ])

  return {
    async prepare(given: Pick<AppMove, 'id' | 'oldRoot' | 'newRoot' | 'files'>): Promise<AppMove> {
      const move = validateAppMove({ ...given, ordinal: 0, state: 'prepared' })
      await scope.transaction(async (tx) => {
        const [earlier] = await tx.query(
          "SELECT 1 FROM foundation_app_moves WHERE binding_id=? AND state='prepared' LIMIT 1",
          [bindingId],
        )
        if (earlier) refuse('earlier-rename-needs-recovery')
        await tx.run("INSERT INTO foundation_app_moves (id, binding_id, payload, state) VALUES (?,?,?,'prepared')", [
          move.id,
          bindingId,
          JSON.stringify(move),
        ])
      })
      return move
    },

    async pending(): Promise<AppMove[]> {
      const rows = await scope.query<Row>(
        `SELECT ordinal, id, payload, state FROM foundation_app_moves
         WHERE binding_id=? AND state<>'consumed' ORDER BY ordinal LIMIT ${MOST_SYNC_ITEMS + 1}`,
        [bindingId],
      )
      if (rows.length > MOST_SYNC_ITEMS) refuse('move-limit')
      return rows.map(parse)
    },

    async find(id: string): Promise<AppMove> {
      if (!isUuidV4(id)) refuse('invalid-move')
      const [row] = await scope.query<Row>(
        `SELECT ordinal, id, payload, state FROM foundation_app_moves
         WHERE binding_id=? AND id=? AND state<>'consumed'`,
        [bindingId, id],
      )
      return row ? parse(row) : refuse('move-missing')
    },

    /** The files are at their new place, and the index knows it. */
    async applied(id: string): Promise<void> {
      await setState(scope, id, 'applied')
    },

    /** The engine knows of them, or they never happened. */
    async acknowledge(ids: string[]): Promise<void> {
      if (!Array.isArray(ids) || ids.length > MOST_SYNC_ITEMS || !ids.every(isUuidV4)) refuse('invalid-move')
      await scope.transaction(async (tx) => {
        for (const id of ids) await setState(tx, id, 'consumed')
      })
    },
  }
}

export async function dispatchAppMoveCommand(
  moves: AppMoveJournal,
  applied: (id: string) => Promise<void>,
  command: AppMoveCommand,
) {
  switch (command?.kind) {
    case 'pending':
      return moves.pending()
    case 'applied':
      return applied(command.id)
    case 'acknowledge':
      return moves.acknowledge(command.ids)
    default:
      return refuse('invalid-move-command')
  }
}
