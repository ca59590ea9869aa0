import { type IndexQuery, rowsOf } from './index-query.ts'
import type { Week } from './weeks.ts'

export interface TagCounts {
  tag: string
  notes: number
  thisWeek: number
  lastWeek: number
}

const COUNTS = `
  count(DISTINCT path) AS notes,
  count(DISTINCT path) FILTER (WHERE modified BETWEEN ? AND ?) AS thisWeek,
  count(DISTINCT path) FILTER (WHERE modified BETWEEN ? AND ?) AS lastWeek`
const USER_TAGS = `
  SELECT name AS tag, ${COUNTS} FROM note_tags JOIN notes ON path = note_path JOIN tags ON tags.id = tag_id
  GROUP BY tags.id ORDER BY notes DESC, name`
const SUGGESTED_TAGS = `
  SELECT tag, ${COUNTS} FROM auto_tags JOIN notes ON path = note_path WHERE confirmed IS NOT 0
  GROUP BY LOWER(tag) ORDER BY notes DESC`

/** How often each tag is used, the user's own first; a suggested tag counts only where it says more. */
export async function countTags(query: IndexQuery, thisWeek: Week, lastWeek: Week): Promise<TagCounts[]> {
  const weeks = [thisWeek.start, thisWeek.end, lastWeek.start, lastWeek.end]
  const byTag = new Map<string, TagCounts>()
  const merge = (rows: TagCounts[], join: (one: number, other: number) => number) => {
    for (const row of rows) {
      const tag = row.tag.toLowerCase()
      const known = byTag.get(tag) ?? { tag, notes: 0, thisWeek: 0, lastWeek: 0 }
      byTag.set(tag, {
        tag,
        notes: join(known.notes, row.notes),
        thisWeek: join(known.thisWeek, row.thisWeek),
        lastWeek: join(known.lastWeek, row.lastWeek),
      })
    }
  }
  merge(await rowsOf<TagCounts>(query, USER_TAGS, weeks), (one, other) => one + other)
  merge(await rowsOf<TagCounts>(query, SUGGESTED_TAGS, weeks), Math.max)
  return [...byTag.values()]
}
