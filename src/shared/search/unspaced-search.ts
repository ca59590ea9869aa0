import type { SqlValue } from '../channels/index.ts'
import { inOneWidth } from './fold-text.ts'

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
  const segments = [...new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text.normalize('NFC'))]
  const words = [...new Set(segments.flatMap(({ segment, isWordLike }) => (isWordLike ? segment : [])))]
  const telling = words.filter((word) => !PARTICLE.test(word))
  return (telling.length ? telling : words).slice(0, MOST_WORDS)
}

/** In texts from a Mac, these marks of Japanese may stand behind their letter. The index takes them for the end of a word. */
const KANA_MARKS = /[\u3099\u309a]/

/**
 * Returns the words in all ways in which notes may spell them. Looking for each takes time, so if the marks of one stand
 * apart, `behindMarks` asks the index first which notes have what follows these marks.
 */
function spellingsOf(words: readonly string[]) {
  const typed = new Set(words.flatMap((word) => [word, inOneWidth(word).normalize('NFC')]))
  const apart = new Map<string, string>()
  for (const word of typed) {
    const spelling = word.normalize('NFD')
    if (typed.has(spelling)) continue
    const [, ...pieces] = spelling.split(KANA_MARKS)
    if (pieces.some(Boolean)) apart.set(spelling, `"${pieces.join(' ')}"${pieces.at(-1) && '*'}`)
    else typed.add(spelling)
  }
  return { typed: [...typed], apart: [...apart.keys()], behindMarks: [...apart.values()].join(' OR ') }
}

/**
 * Finds such words in the texts themselves, the notes with most of them first. After its own parameters, the statement
 * takes those of `where`, the limit, and twice the mark to put around a hit.
 */
export function unspacedSearch(words: readonly string[], where = ''): { sql: string; params: SqlValue[] } {
  const { typed, apart, behindMarks } = spellingsOf(words)
  const mayHold = apart.length ? 'iif(is_apart, notes_fts.rowid IN (SELECT id FROM marked), 1) AND' : ''
  const sql = `
  WITH word(text, is_apart) AS (VALUES ${[...typed.map(() => '(?, 0)'), ...apart.map(() => '(?, 1)')].join()}),
  ${apart.length ? 'marked AS MATERIALIZED (SELECT rowid AS id FROM notes_fts WHERE notes_fts MATCH ?),' : ''}
  found AS (
    SELECT notes_fts.rowid AS id, min(text) AS text, -count(*) AS rank FROM notes_fts CROSS JOIN word
    WHERE ${mayHold} (content LIKE '%' || text || '%' OR title LIKE '%' || text || '%') ${where}
    GROUP BY notes_fts.rowid ORDER BY rank LIMIT ?
  )
  SELECT path, title, found.rank AS rank,
    replace(substr(content, max(1, instr(content, text) - 30), 120), text, ? || text || ?) AS snippet
  FROM found JOIN notes_fts ON notes_fts.rowid = id ORDER BY found.rank`
  return { sql, params: [...typed, ...apart, ...(apart.length ? [behindMarks] : [])] }
}
