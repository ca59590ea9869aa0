/** Nothing stands between the words of these, so that the word index holds whole sentences as one word. */
export const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}]/u
/** What such texts can end with: also their marks, which belong to several scripts. */
const UNSPACED_END = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Thai}\p{scx=Lao}\p{scx=Khmer}]$/u
/** In Japanese, what holds a sentence together. */
const PARTICLE = /^\p{Script=Hiragana}+$/u
const MOST_WORDS = 8

/** Returns the text with a space at its end, if the next word needs one. */
export const withSpaceAfter = (text: string): string =>
  /\S$/.test(text) && !UNSPACED_END.test(text) ? `${text} ` : text

/** The words of a text in Chinese, Japanese, Thai and the like; none for other texts. */
export function unspacedWords(text: string): string[] {
  if (!UNSPACED.test(text)) return []
  const segments = [...new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text)]
  const words = [...new Set(segments.flatMap(({ segment, isWordLike }) => (isWordLike ? segment : [])))]
  const telling = words.filter((word) => !PARTICLE.test(word))
  return (telling.length ? telling : words).slice(0, MOST_WORDS)
}

/**
 * Finds such words in the texts themselves, the notes with most of them first. The parameters are the words, the limit,
 * and twice the mark to put around a hit.
 */
export const unspacedSearch = (words: readonly string[], where = ''): string => `
  WITH word(text) AS (VALUES ${words.map(() => '(?)').join()}), found AS (
    SELECT notes_fts.rowid AS id, min(text) AS text, -count(*) AS rank FROM notes_fts CROSS JOIN word
    WHERE (content LIKE '%' || text || '%' OR title LIKE '%' || text || '%') ${where}
    GROUP BY notes_fts.rowid ORDER BY rank LIMIT ?
  )
  SELECT path, title, found.rank AS rank,
    replace(substr(content, max(1, instr(content, text) - 30), 120), text, ? || text || ?) AS snippet
  FROM found JOIN notes_fts ON notes_fts.rowid = id ORDER BY found.rank`
