import type { DailyNoteEntry } from '#core/daily-notes/index.ts'
import type { ContentSearchHit } from '#core/search/index.ts'
import { foldSearchText, wordsToFind } from '#shared/search/index.ts'

/**
 * Returns the days whose date or text contains the search, and then those that the full text search has found by single
 * words only, such as "to": in a long diary they are nearly all.
 */
export function daysWith(
  search: string,
  entries: readonly DailyNoteEntry[],
  found: readonly ContentSearchHit[],
): DailyNoteEntry[] {
  const wanted = foldSearchText(search)
  const isOneWord = wordsToFind(search).length < 2
  const hits = new Map(found.map((hit) => [hit.path, hit]))
  const days: DailyNoteEntry[] = []
  const others: DailyNoteEntry[] = []
  for (const entry of entries) {
    const hit = hits.get(entry.path)
    if (foldSearchText(`${entry.dateLabel}\n${entry.preview}`).includes(wanted)) days.push(entry)
    else if (hit)
      (isOneWord || hit.isTogether ? days : others).push({ ...entry, preview: hit.snippet.replaceAll('**', '') })
  }
  return [...days, ...others]
}
