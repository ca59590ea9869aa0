import type { MentionSearch, MentionsFound, UnlinkedMention } from '#shared/channels/indexing.ts'
import { anyMentionFinder } from '#shared/markdown'
import { withoutNoteSuffix } from '#shared/paths/index.ts'
import { phraseOf } from '#shared/search/index.ts'
import type { Connection } from '../types.ts'

/** Other searches wait for so long. */
const TURN_MS = 50

const CANDIDATES = `
  SELECT rowid AS id, path, content FROM notes_fts
  WHERE notes_fts MATCH ? AND rowid > ? AND path <> ? ORDER BY rowid`

/**
 * Where other notes name this one without a link, by the texts in the index. Ends after a while: \`next\` is where the
 * search goes on, unless its caller has cancelled it.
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
    if (!/\.(?:md|markdown)$/.test(path)) continue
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
