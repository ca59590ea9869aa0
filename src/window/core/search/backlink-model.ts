import { withoutNoteSuffix } from '#shared/paths/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'

export interface BacklinkRow {
  source_path: string
  target_name: string
  /** The line that holds the link. */
  context: string | null
  line_number: number
}

export interface NoteLink {
  source_path: string
  target_path: string | null
  target_name: string
}

const linksWhere = (condition: string) => `
  SELECT source_path, target_name, context, line_number FROM backlinks
  WHERE ${condition} ORDER BY source_path, line_number LIMIT ?`
const countWhere = (condition: string) => `SELECT COUNT(*) as count FROM backlinks WHERE ${condition}`

const ALL = -1
const BY_PATH = 'target_path = ?'
const BY_NAME = 'LOWER(target_name) = LOWER(?)'

export const backlinkModel = {
  /** By path, and by name for links whose target was not found when they were indexed. */
  async getBacklinks(db: RuntimeDatabase, notePath: string, noteName: string, limit = ALL): Promise<BacklinkRow[]> {
    const [byPath, byName] = await Promise.all([
      db.query<BacklinkRow>(linksWhere(BY_PATH), [notePath, limit]),
      db.query<BacklinkRow>(linksWhere(BY_NAME), [withoutNoteSuffix(noteName), limit]),
    ])
    const links = new Map<string, BacklinkRow>()
    const placeOf = (row: BacklinkRow) => `${row.source_path}:${row.line_number}`
    const known = new Set(byPath.map(placeOf))
    for (const row of byName) if (!known.has(placeOf(row)) && !links.has(placeOf(row))) links.set(placeOf(row), row)
    return [...byPath, ...links.values()]
  },

  async getBacklinkCount(db: RuntimeDatabase, notePath: string, noteName: string): Promise<number> {
    const answers = await Promise.all([
      db.query<{ count: number }>(countWhere(BY_PATH), [notePath]),
      db.query<{ count: number }>(countWhere(BY_NAME), [withoutNoteSuffix(noteName)]),
    ])
    return Math.max(...answers.map(([row]) => row?.count ?? 0))
  },

  /** The links that the note makes, not those that point at it. */
  async removeBacklinksForNote(db: RuntimeDatabase, path: string): Promise<true> {
    await db.run('DELETE FROM backlinks WHERE source_path = ?', [path])
    return true
  },

  getAllBacklinks: (db: RuntimeDatabase): Promise<NoteLink[]> =>
    db.query('SELECT source_path, target_path, target_name FROM backlinks ORDER BY source_path'),

  getAllNoteTags: (db: RuntimeDatabase): Promise<{ note_path: string; tag_name: string }[]> =>
    db.query('SELECT nt.note_path, t.name AS tag_name FROM note_tags nt JOIN tags t ON t.id = nt.tag_id'),

  async allNotePaths(db: RuntimeDatabase): Promise<string[]> {
    return (await db.query<{ path: string }>('SELECT path FROM notes')).map(({ path }) => path)
  },
}
