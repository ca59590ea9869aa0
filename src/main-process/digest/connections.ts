import type { ConnectionItem } from '#shared/channels/digest.ts'
import { type IndexQuery, IS_NOTE, rowsOf } from './index-query.ts'
import { noteBaseName } from '#shared/paths/index.ts'

const ORPHANS = 5
const PAIRS = 3
const NOTES_AT_ONCE = 500
/** Notes with the same two tags are mostly similar. A link between these notes is a deliberate one. */
const COMPARED = 10

const IS_ORPHAN = `
  ${IS_NOTE}
  AND NOT EXISTS (SELECT 1 FROM backlinks WHERE source_path = path)
  AND NOT EXISTS (SELECT 1 FROM backlinks WHERE target_path = path)
  AND NOT EXISTS (SELECT 1 FROM note_tags WHERE note_path = path)`
const TAGGED_NOTES = `
  SELECT note_path AS path, group_concat(tag_id) AS tags FROM note_tags JOIN notes ON path = note_path WHERE note_path > ?
  GROUP BY note_path ORDER BY note_path LIMIT ${NOTES_AT_ONCE}`
const ARE_LINKED = `
  SELECT 1 FROM backlinks WHERE source_path = ? AND target_path = ?
  UNION ALL SELECT 1 FROM backlinks WHERE source_path = ? AND target_path = ? LIMIT 1`
const SHARED_TAGS = `
  SELECT name FROM note_tags JOIN tags ON id = tag_id
  WHERE note_path = ? AND tag_id IN (SELECT tag_id FROM note_tags WHERE note_path = ?)`

export async function countOrphans(query: IndexQuery): Promise<number> {
  const [row] = await rowsOf<{ count: number }>(query, `SELECT count(*) AS count FROM notes WHERE ${IS_ORPHAN}`)
  return row!.count
}

type Pair = [path: string, relatedPath: string]

/**
 * Notes that share two tags and know nothing of each other. They meet where a pair of tags comes up again, so that a
 * tag on half the vault doesn't make every note be compared with every other.
 */
async function findPairs(query: IndexQuery): Promise<Pair[]> {
  const notesByTags = new Map<string, string[]>()
  const compared = new Set<string>()
  const pairs: Pair[] = []
  const areLinked = async (one: string, other: string) => (await query(ARE_LINKED, [one, other, other, one])).length > 0

  for (let last = ''; ;) {
    const notes = await rowsOf<{ path: string; tags: string }>(query, TAGGED_NOTES, [last])
    if (notes.length === 0) return pairs
    for (const { path, tags } of notes) {
      const ids = tags.split(',').sort()
      for (const [at, id] of ids.entries()) {
        for (const other of ids.slice(at + 1)) {
          const key = `${id},${other}`
          const earlier = notesByTags.get(key) ?? []
          for (const known of earlier) {
            const pair = `${known}\n${path}`
            if (compared.has(pair)) continue
            compared.add(pair)
            if (!(await areLinked(known, path))) pairs.push([known, path])
            if (pairs.length === PAIRS) return pairs
          }
          if (earlier.length < COMPARED) notesByTags.set(key, [...earlier, path])
        }
      }
    }
    last = notes.at(-1)!.path
  }
}

/** Notes that stand alone, and notes that may want to know of each other. */
export async function findConnections(query: IndexQuery): Promise<ConnectionItem[]> {
  const orphans = await rowsOf<{ path: string }>(
    query,
    `SELECT path FROM notes WHERE ${IS_ORPHAN} ORDER BY notes.rowid LIMIT ${ORPHANS}`,
  )
  const items: ConnectionItem[] = orphans.map(({ path }) => ({
    type: 'orphan',
    notePath: path,
    noteTitle: noteBaseName(path),
  }))
  for (const [path, relatedPath] of await findPairs(query)) {
    const shared = await rowsOf<{ name: string }>(query, SHARED_TAGS, [path, relatedPath])
    items.push({
      type: 'suggested_link',
      notePath: path,
      noteTitle: noteBaseName(path),
      relatedPath,
      relatedTitle: noteBaseName(relatedPath),
      sharedTags: shared.map(({ name }) => name),
    })
  }
  return items
}
