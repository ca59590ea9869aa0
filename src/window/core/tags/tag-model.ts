import {
  LONG_READ,
  type AutoTagCount,
  type AutoTagRow,
  type ManualTagCount,
  type ResurfacingTag,
  type TagSuggestion,
} from '#shared/database/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'

/** Tags of notes that have left the vault do not count. */
const MANUAL = 'FROM tags t JOIN note_tags nt ON nt.tag_id = t.id JOIN notes n ON n.path = nt.note_path'
const AUTOMATIC = 'FROM auto_tags a JOIN notes n ON n.path = a.note_path'
/** A rejected suggestion is hidden for good. */
const VISIBLE = '(confirmed IS NULL OR confirmed = 1)'

/**
 * Counts all rows, and subtracts the few that belong to hidden notes. Looking up the note of each row would take ten
 * times as long.
 */
const countsOf = (table: string, tag: string, hiddenOr = '') => `
  SELECT ${tag}, SUM(part) AS count FROM (
    SELECT ${tag}, COUNT(*) AS part FROM ${table} GROUP BY ${tag}
    UNION ALL
    SELECT ${tag}, -1 FROM ${table} WHERE ${hiddenOr} note_path IN (SELECT note_path FROM ${table} EXCEPT SELECT path FROM notes)
  ) GROUP BY ${tag} HAVING count > 0`

const PERIOD_COUNTS = `
  SUM(n.modified < ?) AS past_count, SUM(n.modified >= ?) AS recent_count`
const RESURFACING = 'HAVING past_count >= 2 AND recent_count >= 1 ORDER BY past_count DESC, recent_count DESC LIMIT 20'

/** A tag that the user wrote stands for the suggestion of the same name. */
function manualFirst<Tag extends { tag: string }>(manual: Tag[], automatic: Tag[]): Tag[] {
  const written = new Set(manual.map(({ tag }) => tag))
  return [...manual, ...automatic.filter(({ tag }) => !written.has(tag))]
}

export const tagModel = {
  allManual: (db: RuntimeDatabase): Promise<ManualTagCount[]> =>
    db.query(
      `${LONG_READ} SELECT name, color, count FROM (${countsOf('note_tags', 'tag_id')}) JOIN tags ON id = tag_id
      ORDER BY count DESC, name`,
    ),

  async notePathsForManualTag(db: RuntimeDatabase, tag: string): Promise<string[]> {
    const sql = `${LONG_READ} SELECT nt.note_path AS path ${MANUAL} WHERE LOWER(t.name) = LOWER(?)`
    return (await db.query<{ path: string }>(sql, [tag])).map(({ path }) => path)
  },

  autoTagsForNote: (db: RuntimeDatabase, path: string): Promise<AutoTagRow[]> =>
    db.query(`SELECT * FROM auto_tags WHERE note_path = ? AND ${VISIBLE} ORDER BY confidence DESC`, [path]),

  allAutoTags: (db: RuntimeDatabase): Promise<AutoTagCount[]> =>
    db.query(
      `${LONG_READ} ${countsOf('auto_tags', 'tag', 'confirmed < 1 OR confirmed > 1 OR')} ORDER BY count DESC, tag`,
    ),

  async tagsSince(db: RuntimeDatabase, time: number): Promise<AutoTagCount[]> {
    const [manual, automatic] = await Promise.all([
      db.query<AutoTagCount>(
        `${LONG_READ} SELECT t.name AS tag, COUNT(DISTINCT nt.note_path) AS count ${MANUAL}
        WHERE n.modified >= ? GROUP BY t.name ORDER BY count DESC`,
        [time],
      ),
      db.query<AutoTagCount>(
        `${LONG_READ} SELECT a.tag, COUNT(*) AS count ${AUTOMATIC}
        WHERE n.modified >= ? AND ${VISIBLE} GROUP BY a.tag ORDER BY count DESC, a.tag`,
        [time],
      ),
    ])
    return manualFirst(manual, automatic).sort((one, other) => other.count - one.count)
  },

  /** Tags of old notes that were taken up again lately. */
  async resurfacingTags(db: RuntimeDatabase, recentSince: number, pastBefore: number): Promise<ResurfacingTag[]> {
    type Row = { tag: string; past_count: number; recent_count: number }
    const times = [pastBefore, recentSince]
    const answers = await Promise.all([
      db.query<Row>(
        `${LONG_READ} SELECT t.name AS tag, ${PERIOD_COUNTS} ${MANUAL} GROUP BY t.name ${RESURFACING}`,
        times,
      ),
      db.query<Row>(
        `${LONG_READ} SELECT a.tag, ${PERIOD_COUNTS} ${AUTOMATIC} WHERE ${VISIBLE} GROUP BY a.tag ${RESURFACING}`,
        times,
      ),
    ])
    const [manual, automatic] = answers.map((rows) =>
      rows.map((row) => ({ tag: row.tag, pastCount: row.past_count, recentCount: row.recent_count })),
    )
    const all = manualFirst(manual!, automatic!)
    return all.sort((one, other) => other.pastCount + other.recentCount - one.pastCount - one.recentCount)
  },

  async notePathsForAutoTag(db: RuntimeDatabase, tag: string): Promise<string[]> {
    const sql = `${LONG_READ} SELECT DISTINCT a.note_path AS path ${AUTOMATIC} WHERE LOWER(a.tag) = LOWER(?) AND ${VISIBLE}`
    return (await db.query<{ path: string }>(sql, [tag])).map(({ path }) => path)
  },

  async confirmAutoTag(db: RuntimeDatabase, path: string, tag: string): Promise<void> {
    await db.run('UPDATE auto_tags SET confirmed = 1 WHERE note_path = ? AND tag = ?', [path, tag])
    const [row] = await db.query<{ id: number }>(
      'INSERT INTO tags (name) VALUES (?) ON CONFLICT(name) DO UPDATE SET name = name RETURNING id',
      [tag.toLowerCase()],
    )
    await db.run('INSERT OR IGNORE INTO note_tags (note_path, tag_id) VALUES (?, ?)', [path, row!.id])
  },

  async rejectAutoTag(db: RuntimeDatabase, path: string, tag: string): Promise<void> {
    await db.run('UPDATE auto_tags SET confirmed = 0 WHERE note_path = ? AND tag = ?', [path, tag])
  },

  /** What the user has decided about a suggestion stays. */
  async upsertAutoTags(db: RuntimeDatabase, path: string, suggestions: readonly TagSuggestion[]): Promise<void> {
    if (!suggestions.length) return
    await db.batch(
      suggestions.map(({ tag, source, confidence }) => ({
        kind: 'run',
        sql: `INSERT INTO auto_tags (note_path, tag, source, confidence) VALUES (?, ?, ?, ?)
          ON CONFLICT(note_path, tag) DO UPDATE SET source = excluded.source, confidence = excluded.confidence
          WHERE confirmed IS NULL`,
        params: [path, tag, source, confidence],
      })),
    )
  },

  /** Removes the note's tags, and deletes every tag that no note has any more. */
  async removeManualTagsForNote(db: RuntimeDatabase, path: string): Promise<void> {
    await db.run('DELETE FROM note_tags WHERE note_path = ?', [path])
    await db.run('DELETE FROM tags WHERE NOT EXISTS (SELECT 1 FROM note_tags WHERE tag_id = tags.id)')
  },

  async removeAutoTagsForNote(db: RuntimeDatabase, path: string): Promise<void> {
    await db.run('DELETE FROM auto_tags WHERE note_path = ?', [path])
  },
}
