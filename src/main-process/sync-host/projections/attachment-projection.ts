import { FoundationAttachmentStateError, validateAttachmentState } from '#shared/sync/items/attachment-state.ts'
import { isUuidV4 } from '#shared/sync/binding/index.ts'
import { getFileType, isBelow, pathBelow } from '#shared/paths/index.ts'
import type {
  AttachmentCommand,
  AttachmentLink,
  AttachmentSource,
  AttachmentState,
  AttachmentTarget,
} from '#shared/sync/projections.ts'
import { MOST_SYNC_ITEMS } from '#shared/sync/sync-size.ts'
import type { Scope } from '../../database/index.ts'

const TABLE = `
CREATE TABLE IF NOT EXISTS foundation_attachment_projection (
  binding_id TEXT NOT NULL,
  item_id TEXT NOT NULL,
  state_json TEXT,
  attachment_id INTEGER,
  removed INTEGER NOT NULL DEFAULT 0 CHECK (removed IN (0, 1)),
  remote_revision INTEGER NOT NULL DEFAULT 0,
  remote_json TEXT,
  PRIMARY KEY (binding_id, item_id),
  UNIQUE (binding_id, attachment_id)
);
CREATE INDEX IF NOT EXISTS foundation_attachment_projection_row ON foundation_attachment_projection(attachment_id);
CREATE TRIGGER IF NOT EXISTS foundation_attachment_removed AFTER DELETE ON note_attachments
BEGIN
  UPDATE foundation_attachment_projection SET removed = 1, attachment_id = NULL WHERE attachment_id = OLD.id;
END;
`

interface Row {
  item_id: string
  state_json: string | null
  attachment_id: number | null
  removed: 0 | 1
  remote_revision: number
  remote_json: string | null
}

const refuse = (code: string): never => {
  throw new FoundationAttachmentStateError(code)
}

const toText = (state: AttachmentState | null) => state && JSON.stringify(validateAttachmentState(state))
const parseState = (text: string | null) => (text === null ? null : validateAttachmentState(JSON.parse(text)))

const isCount = (value: unknown, least: number) => Number.isSafeInteger(value) && (value as number) >= least

/**
 * Ties the attachments of notes, which are rows of the index, to items of sync. Paths leave it below the canonical root
 * and stand in the index below the path by which the user has opened the vault.
 */
export async function openAttachmentProjection(
  db: Scope,
  bindingId: string,
  { canonicalRoot, appRoot }: { canonicalRoot: string; appRoot: string },
) {
  if (!isUuidV4(bindingId)) refuse('invalid-projection-scope')
  await db.execute(TABLE)
  const roots = [...new Set([appRoot, canonicalRoot])]

  /** The path without its root, if it is below one. */
  function relative(path: unknown): string | null {
    if (typeof path !== 'string' || path.includes('\0')) return null
    const root = roots.find((known) => isBelow(path, known))
    const below = root === undefined ? null : pathBelow(path, root)
    if (!below || below.split('/').some((name) => ['', '.', '..'].includes(name))) return null
    return `/${below}`
  }
  const requireRelative = (path: unknown) => relative(path) ?? refuse('invalid-projection-target')

  function localTarget({ notePath, filePath, fileSize }: AttachmentTarget): AttachmentTarget {
    const local = { notePath: appRoot + requireRelative(notePath), filePath: appRoot + requireRelative(filePath) }
    if (local.notePath === local.filePath || !isCount(fileSize, 0)) refuse('invalid-projection-target')
    return { ...local, fileSize }
  }

  function requireLimit(limit: number): void {
    if (!isCount(limit, 1) || limit > MOST_SYNC_ITEMS) refuse('invalid-projection-limit')
  }

  const findItem = async (tx: Scope, itemId: string): Promise<Row | undefined> =>
    (
      await tx.query<Row>('SELECT * FROM foundation_attachment_projection WHERE binding_id=? AND item_id=?', [
        bindingId,
        itemId,
      ])
    )[0]
  const findAttachment = async (tx: Scope, id: number | null): Promise<AttachmentSource | undefined> =>
    (await tx.query<AttachmentSource>('SELECT * FROM note_attachments WHERE id=?', [id]))[0]

  const link = (tx: Scope, itemId: string, attachmentId: number | null) =>
    tx.run('UPDATE foundation_attachment_projection SET attachment_id=? WHERE binding_id=? AND item_id=?', [
      attachmentId,
      bindingId,
      itemId,
    ])

  /**
   * When a note comes back, each device brings the note's attachments back by itself and makes an item for each. Returns
   * whether the row of such an attachment exists. Of two items for one row, all devices keep the one with the lower id.
   */
  async function shareRow(tx: Scope, itemId: string, state: AttachmentState, at: AttachmentTarget): Promise<boolean> {
    const [row] = await tx.query<{ id: number; holder: string | null }>(
      `SELECT a.id, p.item_id AS holder FROM note_attachments a
       LEFT JOIN foundation_attachment_projection p ON p.binding_id=? AND p.attachment_id=a.id
       WHERE a.note_path=? AND a.file_path=? AND a.file_name=? AND a.created_at=? ORDER BY holder LIMIT 1`,
      [bindingId, at.notePath, at.filePath, state.fileName, state.createdAt],
    )
    if (!row) return false
    const { id, holder } = row
    const superfluous = holder !== null && holder < itemId ? itemId : holder
    await tx.run(
      'UPDATE foundation_attachment_projection SET removed=1, attachment_id=NULL WHERE binding_id=? AND item_id=?',
      [bindingId, superfluous],
    )
    if (superfluous !== itemId) await link(tx, itemId, id)
    return true
  }

  /** Gives the index the row that the item stands for, or takes it away. Returns whether that changed anything. */
  async function projectItem(tx: Scope, itemId: string, target: AttachmentTarget | null | undefined): Promise<boolean> {
    const item = (await findItem(tx, itemId)) ?? refuse('attachment-projection-missing')
    const state = parseState(item.state_json)
    const existing = item.attachment_id === null ? undefined : await findAttachment(tx, item.attachment_id)
    if (existing) {
      const isSame =
        existing.file_name === state?.fileName &&
        existing.created_at === state.createdAt &&
        relative(existing.note_path) !== null &&
        relative(existing.file_path) !== null
      if (!isSame) refuse('attachment-projection-changed')
    }
    if (item.removed || !state || !target) {
      if (!existing) return false
      // Unlinked first, or the deletion would count as the user's.
      await link(tx, itemId, null)
      await tx.run('DELETE FROM note_attachments WHERE id=?', [existing.id])
      return true
    }
    const { notePath, filePath, fileSize } = localTarget(target)
    if (existing) {
      const isThere =
        existing.note_path === notePath && existing.file_path === filePath && existing.file_size === fileSize
      if (isThere) return false
      await tx.run('UPDATE note_attachments SET note_path=?, file_path=?, file_size=? WHERE id=?', [
        notePath,
        filePath,
        fileSize,
        existing.id,
      ])
      return true
    }
    if (await shareRow(tx, itemId, state, { notePath, filePath, fileSize })) return false
    const { lastInsertRowid } = await tx.run(
      `INSERT INTO note_attachments (note_path, file_name, file_path, file_type, file_size, created_at)
       VALUES (?,?,?,?,?,?)`,
      [notePath, state.fileName, filePath, getFileType(state.fileName), fileSize, state.createdAt],
    )
    await link(tx, itemId, lastInsertRowid)
    return true
  }

  return {
    /** Attachments that no item stands for yet. */
    async sources(limit: number): Promise<AttachmentSource[]> {
      requireLimit(limit)
      const rows = await db.query<AttachmentSource>(
        `SELECT * FROM note_attachments
         WHERE id NOT IN (
           SELECT attachment_id FROM foundation_attachment_projection WHERE binding_id=? AND attachment_id IS NOT NULL
         )
         ORDER BY id`,
        [bindingId],
      )
      const found: AttachmentSource[] = []
      for (const row of rows) {
        const [notePath, filePath] = [relative(row.note_path), relative(row.file_path)]
        if (notePath === null || filePath === null) continue
        found.push({ ...row, note_path: canonicalRoot + notePath, file_path: canonicalRoot + filePath })
      }
      return found.length > limit ? refuse('projection-item-limit') : found
    },

    async links(limit: number): Promise<AttachmentLink[]> {
      requireLimit(limit)
      const rows = await db.query<Row>(
        'SELECT * FROM foundation_attachment_projection WHERE binding_id=? ORDER BY item_id LIMIT ?',
        [bindingId, limit + 1],
      )
      if (rows.length > limit) refuse('projection-item-limit')
      return rows.map(({ item_id, state_json, removed, remote_revision }) => ({
        itemId: item_id,
        state: parseState(state_json),
        removed: removed === 1,
        revision: remote_revision,
      }))
    },

    /** Makes an item stand for the row, if that is still what the engine has seen. */
    async enroll(itemId: string, source: AttachmentSource, given: AttachmentState): Promise<void> {
      if (!isUuidV4(itemId) || !isCount(source?.id, 1)) refuse('invalid-projection-item')
      const state = validateAttachmentState(given)
      localTarget({ notePath: source.note_path, filePath: source.file_path, fileSize: source.file_size })
      if (state.fileName !== source.file_name || state.createdAt !== source.created_at) refuse('source-state-mismatch')
      await db.transaction(async (tx) => {
        const row = await findAttachment(tx, source.id)
        const isUnchanged =
          row !== undefined &&
          relative(row.note_path) === relative(source.note_path) &&
          relative(row.file_path) === relative(source.file_path) &&
          (['file_name', 'file_type', 'file_size', 'created_at'] as const).every((name) => row[name] === source[name])
        if (!isUnchanged) refuse('attachment-source-changed')
        const text = toText(state)
        const [enrolled] = await tx.query<Row>(
          'SELECT * FROM foundation_attachment_projection WHERE binding_id=? AND (item_id=? OR attachment_id=?)',
          [bindingId, itemId, source.id],
        )
        if (enrolled) {
          const isSame =
            enrolled.item_id === itemId && enrolled.attachment_id === source.id && enrolled.state_json === text
          if (!isSame || enrolled.removed) refuse('attachment-identity-changed')
          return
        }
        await tx.run(
          `INSERT INTO foundation_attachment_projection (binding_id, item_id, state_json, attachment_id)
           VALUES (?,?,?,?)`,
          [bindingId, itemId, text, source.id],
        )
      })
    },

    /** A received version; null is a deletion. */
    async apply(
      itemId: string,
      revision: number,
      state: AttachmentState | null,
      target: AttachmentTarget | null | undefined,
    ): Promise<boolean> {
      if (!isUuidV4(itemId) || !isCount(revision, 1)) refuse('invalid-projection-revision')
      if (target) localTarget(target)
      const text = toText(state)
      return db.transaction(async (tx) => {
        const item = await findItem(tx, itemId)
        if (item && item.remote_revision >= revision) {
          if (item.remote_revision !== revision || item.remote_json !== text) refuse('projection-revision-changed')
          return false
        }
        if (item) {
          if (text !== null && text !== item.state_json) refuse('immutable-attachment-changed')
          await tx.run(
            `UPDATE foundation_attachment_projection SET removed=max(removed, ?), remote_revision=?, remote_json=?
             WHERE binding_id=? AND item_id=?`,
            [text === null ? 1 : 0, revision, text, bindingId, itemId],
          )
        } else {
          await tx.run(
            `INSERT INTO foundation_attachment_projection
               (binding_id, item_id, state_json, removed, remote_revision, remote_json)
             VALUES (?,?,?,?,?,?)`,
            [bindingId, itemId, text, text === null ? 1 : 0, revision, text],
          )
        }
        return projectItem(tx, itemId, target)
      })
    },

    async project(itemId: string, target: AttachmentTarget | null | undefined): Promise<boolean> {
      if (!isUuidV4(itemId)) refuse('invalid-projection-item')
      return db.transaction((tx) => projectItem(tx, itemId, target))
    },
  }
}

export async function dispatchAttachmentCommand(
  attachments: Awaited<ReturnType<typeof openAttachmentProjection>>,
  command: AttachmentCommand,
): Promise<unknown> {
  switch (command?.kind) {
    case 'sources':
      return attachments.sources(command.limit)
    case 'links':
      return attachments.links(command.limit)
    case 'enroll':
      return attachments.enroll(command.itemId, command.source, command.state)
    case 'apply':
      return attachments.apply(command.itemId, command.revision, command.state, command.target)
    case 'project':
      return attachments.project(command.itemId, command.target)
    default:
      return refuse('invalid-projection-command')
  }
}
