import type { AutoTagRow, ResurfacingTag, TagSuggestion } from '#shared/database'
import type { Connection } from '../types.ts'
import { type InsertRow, inTransaction } from './prepared.ts'

export type { AutoTagRow, ResurfacingTag, TagSuggestion }

export interface TagCount {
  tag: string
  count: number
}

const MOST_RESURFACING = 20

export function createTagsRepository(connection: Connection) {
  const insertTag = connection.prepare<[string]>('INSERT INTO tags (name) VALUES (?) ON CONFLICT (name) DO NOTHING')
  // With a SELECT instead of VALUES, SQLite would copy each page before it changes it.
  const linkTag = connection.prepare<[string, string]>(
    'INSERT OR IGNORE INTO note_tags (note_path, tag_id) VALUES (?, (SELECT id FROM tags WHERE name = ?))',
  )
  const unlinkTags = connection.prepare<[string]>('DELETE FROM note_tags WHERE note_path = ?')
  const prune = connection.prepare(
    'DELETE FROM tags WHERE NOT EXISTS (SELECT 1 FROM note_tags WHERE note_tags.tag_id = tags.id)',
  )
  const tagsOfNote = connection
    .prepare<[string], string>('SELECT name FROM note_tags JOIN tags ON id = tag_id WHERE note_path = ?')
    .pluck()
  const pairs = connection.prepare<[], { note_path: string; tag_name: string }>(
    'SELECT note_path, name AS tag_name FROM note_tags JOIN tags ON id = tag_id',
  )
  const allTags = connection.prepare<[], { name: string; color: string; count: number }>(`
    SELECT name, color, count(*) AS count
    FROM note_tags JOIN notes ON path = note_path JOIN tags ON tags.id = tag_id
    GROUP BY tags.id ORDER BY count DESC, name`)
  const notesWithTag = connection
    .prepare<[string], string>(`
      SELECT path FROM tags JOIN note_tags ON tag_id = tags.id JOIN notes ON path = note_path
      WHERE LOWER(name) = LOWER(?)`)
    .pluck()

  const suggest = connection.prepare<[string, string, string, number]>(`
    INSERT INTO auto_tags (note_path, tag, source, confidence) VALUES (?, ?, ?, ?)
    ON CONFLICT (note_path, tag) DO UPDATE SET source = excluded.source, confidence = excluded.confidence
    WHERE confirmed IS NULL AND (auto_tags.source, auto_tags.confidence) IS NOT (excluded.source, excluded.confidence)`)
  const suggestions = connection.prepare<[string], AutoTagRow>(
    'SELECT * FROM auto_tags WHERE note_path = ? AND confirmed IS NOT 0 ORDER BY confidence DESC',
  )
  const allSuggestions = connection.prepare<[], TagCount>(`
    SELECT tag, count(*) AS count FROM auto_tags JOIN notes ON path = note_path
    WHERE confirmed IS NOT 0 GROUP BY tag ORDER BY count DESC`)
  const notesWithSuggestion = connection
    .prepare<[string], string>(`
      SELECT DISTINCT path FROM auto_tags JOIN notes ON path = note_path
      WHERE confirmed IS NOT 0 AND LOWER(tag) = LOWER(?)`)
    .pluck()
  const rejected = connection
    .prepare<[string], string>('SELECT tag FROM auto_tags WHERE note_path = ? AND confirmed = 0')
    .pluck()
  const pending = connection
    .prepare<[string], string>('SELECT tag FROM auto_tags WHERE note_path = ? AND confirmed IS NULL')
    .pluck()
  const withdraw = connection.prepare<[string, string]>('DELETE FROM auto_tags WHERE note_path = ? AND tag = ?')
  const decide = connection.prepare<[number, string, string]>(
    'UPDATE auto_tags SET confirmed = ? WHERE note_path = ? AND tag = ?',
  )
  const forgetSuggestions = connection.prepare<[string]>('DELETE FROM auto_tags WHERE note_path = ?')

  const userTagsSince = connection.prepare<[number], TagCount>(`
    SELECT name AS tag, count(*) AS count FROM notes JOIN note_tags ON note_path = path JOIN tags ON tags.id = tag_id
    WHERE modified >= ? GROUP BY tags.id ORDER BY count DESC`)
  const suggestionsSince = connection.prepare<[number], TagCount>(`
    SELECT tag, count(*) AS count FROM notes JOIN auto_tags ON note_path = path
    WHERE modified >= ? AND confirmed IS NOT 0 GROUP BY tag ORDER BY count DESC`)
  const resurfacing = (tag: string, from: string) =>
    connection.prepare<{ recent: number; past: number; most: number }, ResurfacingTag>(`
      SELECT ${tag} AS tag, count(*) FILTER (WHERE modified < @past) AS pastCount,
        count(*) FILTER (WHERE modified >= @recent) AS recentCount
      FROM ${from} GROUP BY ${tag} HAVING pastCount >= 2 AND recentCount >= 1
      ORDER BY pastCount DESC, recentCount DESC LIMIT @most`)
  const resurfacingUserTags = resurfacing(
    'name',
    'note_tags JOIN notes ON path = note_path JOIN tags ON tags.id = tag_id',
  )
  const resurfacingSuggestions = resurfacing(
    'tag',
    '(SELECT * FROM auto_tags WHERE confirmed IS NOT 0) JOIN notes ON path = note_path',
  )

  function addTag(path: string, tag: string): void {
    const name = tag.toLowerCase()
    // Most tags exist already, and looking for one takes half as long as trying to insert it.
    if (linkTag.run(path, name).changes > 0) return
    insertTag.run(name)
    linkTag.run(path, name)
  }

  const updateTagsForNote = inTransaction(
    connection,
    (path: string, tags: readonly string[], insertNew?: InsertRow): void => {
      if (insertNew) return tags.forEach((tag) => insertNew(tag, () => addTag(path, tag)))
      const stored = tagsOfNote.all(path)
      const wanted = new Set(tags.map((tag) => tag.toLowerCase()))
      // Most saves change no tags, and then nothing is written.
      if (stored.length === wanted.size && stored.every((name) => wanted.has(name))) return
      unlinkTags.run(path)
      // What the user takes out of a note is not to come back as its suggestion, nor to stay as a confirmed one.
      for (const name of stored) if (!wanted.has(name)) decide.run(0, path, name)
      for (const tag of tags) addTag(path, tag)
    },
  )

  const removeTagsForNote = connection.transaction((path: string) => {
    unlinkTags.run(path)
    prune.run()
  })

  const upsertAutoTags = inTransaction(connection, (path: string, tags: readonly TagSuggestion[]) => {
    for (const { tag, source, confidence } of tags) suggest.run(path, tag, source, confidence)
  })

  /**
   * Replaces the suggestions on which the user has not decided. Those that a note got while it was being written are
   * often parts of words.
   */
  const replaceAutoTags = inTransaction(connection, (path: string, tags: readonly TagSuggestion[]) => {
    const wanted = new Set(tags.map(({ tag }) => tag))
    for (const tag of pending.all(path)) if (!wanted.has(tag)) withdraw.run(path, tag)
    upsertAutoTags(path, tags)
  })

  const promoteAutoTagToUserTag = connection.transaction((path: string, tag: string) => {
    decide.run(1, path, tag)
    addTag(path, tag)
  })

  return {
    updateTagsForNote,
    removeTagsForNote: (path: string): void => removeTagsForNote(path),
    pruneOrphanTags: (): void => void prune.run(),
    getTagsForNote: (path: string): string[] => tagsOfNote.all(path),
    getAllNoteTags: () => pairs.all(),
    getAllTags: () => allTags.all(),
    // SQLite's LOWER leaves letters beyond ASCII as they are; names are stored in lower case.
    getNotesWithTag: (tag: string): string[] => notesWithTag.all(tag.toLowerCase()),

    upsertAutoTag: (path: string, tag: string, source: string, confidence: number): void =>
      void suggest.run(path, tag, source, confidence),
    upsertAutoTags,
    replaceAutoTags,
    getAutoTagsForNote: (path: string): AutoTagRow[] => suggestions.all(path),
    getAllAutoTags: (): TagCount[] => allSuggestions.all(),
    getNotesWithAutoTag: (tag: string): string[] => notesWithSuggestion.all(tag),
    getRejectedAutoTags: (path: string): string[] => rejected.all(path),
    confirmAutoTag: (path: string, tag: string): void => void decide.run(1, path, tag),
    rejectAutoTag: (path: string, tag: string): void => void decide.run(0, path, tag),
    removeAutoTagsForNote: (path: string): void => void forgetSuggestions.run(path),
    promoteAutoTagToUserTag: (path: string, tag: string): void => promoteAutoTagToUserTag(path, tag),

    getTagsSince: (since: number): TagCount[] =>
      merge(userTagsSince.all(since), suggestionsSince.all(since), ({ count }) => count),
    getResurfacingTags(recentSince: number, pastBefore: number): ResurfacingTag[] {
      const range = { recent: recentSince, past: pastBefore, most: MOST_RESURFACING }
      const total = ({ pastCount, recentCount }: ResurfacingTag) => pastCount + recentCount
      return merge(resurfacingUserTags.all(range), resurfacingSuggestions.all(range), total)
    },
  }
}

/** The user's tags, then suggested ones that are none of them, by weight. */
function merge<Entry extends { tag: string }>(
  userTags: Entry[],
  suggested: Entry[],
  weight: (entry: Entry) => number,
): Entry[] {
  const known = new Set(userTags.map(({ tag }) => tag))
  return [...userTags, ...suggested.filter(({ tag }) => !known.has(tag))].toSorted(
    (left, right) => weight(right) - weight(left),
  )
}
