import type { MentionSearch, MentionsFound, UnlinkedMention } from '#shared/channels/indexing.ts'
import { anyMentionFinder } from '#shared/markdown'
import { isMarkdownNotePath, withoutNoteSuffix } from '#shared/paths/index.ts'
import { phraseOf } from '#shared/search/index.ts'
import type { Connection } from '../types.ts'

/** In milliseconds; other searches have to wait for this long. */
const TURN_MS = 50

const CANDIDATES = `
  SELECT rowid AS id, path, content FROM notes_fts
  WHERE notes_fts MATCH ? AND rowid > ? AND path <> ? ORDER BY rowid`

/**
 * Finds mentions of a note without a link in the texts of the index. It stops after a while and returns in `next`
 * where to go on, so that the caller can cancel the search.
 */
export function findMentionsInIndex(connection: Connection, search: MentionSearch): MentionsFound {
  const { notePath, noteName, after, limit } = search
  const name = withoutNoteSuffix(noteName)
  const phrase = phraseOf(name)
  const mentions: UnlinkedMention[] = []
  if (!phrase) return { mentions, next: null }
  const findMentions = anyMentionFinder(name)
  const end = performance.now() + TURN_MS
  const candidates = connection.prepare<[string, number, string], { id: number; path: string; content: string }>(
    CANDIDATES,
  )
  for (const { id, path, content } of candidates.iterate(`content : ${phrase}`, after, notePath)) {
    // In a drawing, a link could be written into the file, but not into its shapes.
    if (!isMarkdownNotePath(path)) continue
    for (const mention of findMentions(content, limit - mentions.length))
      mentions.push({
        source_path: path,
        target_name: name,
        context: mention.context,
        line_number: mention.lineNumber,
      })
    if (mentions.length >= limit) break
    if (performance.now() > end) return { mentions, next: id }
  }
  return { mentions, next: null }
}
