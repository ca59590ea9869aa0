import { taskBox } from '#shared/markdown/index.ts'

/* oxlint-disable regexp/no-super-linear-move -- these patterns read at most `MOST_READ` letters */
/** What marks text in Markdown, in the order in which it goes. */
const MARKS: [mark: RegExp, rest: string][] = [
  [/^#+\s+/gm, ''],
  // Before the marks of lists, which they begin with.
  [new RegExp(String.raw`^[^\S\n]*[-*+]\s*${taskBox('[ xX]')}\s*`, 'gm'), ''],
  [/^[^\S\n]*[-*+]\s+/gm, ''],
  [/\*\*|__|~~|[*_]/g, ''],
  [/`{1,3}[^`]+`{1,3}/g, ''],
  [/!\[[^\]]*\]\([^)]*\)/g, ''],
  [/\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/^> /gm, ''],
  // A list begins with 1. Another number at the start is a day, as in "24. December".
  [/(?:^1|\n\d+)\.\s+/g, ' '],
  [/-{3,}/g, ''],
]
/* oxlint-enable regexp/no-super-linear-move */
/** A full stop ends no sentence behind a number or a short word, as in "3. May" and "Dr. Meyer", or before a number. */
const END = /(?:[!?]|(?<=\p{L}{5})\.(?!\s\d))\s/u
const LONGEST_SENTENCE = 50
const LONGEST = 40
/** Only the beginning of a text is read. It is long enough for the marks before the first words. */
const MOST_READ = 5000
/** A cut at a blank leaves more than this. */
const LEAST = 20
/** Before ".md" they would look like a slip; file names can't hold a question mark. */
const LAST_MARKS = /(?<![\s.,?])[\s.,?]+$/

/** The first sentence, or as many words as a name has room for; null when there are none. */
function titleFromContent(content: string): string | null {
  const text = MARKS.reduce((left, [mark, rest]) => left.replace(mark, rest), content.trimStart().slice(0, MOST_READ))
    .replace(/[^\p{L}\p{M}\p{N}\s.,!?'’-]/gu, ' ')
    .replace(/\s+/g, ' ')
    // A name that begins with a dot would hide the note.
    .replace(/^[\s.]+/, '')
    .trim()
  const end = text.search(END)
  if (end >= 1 && end <= LONGEST_SENTENCE) return text.slice(0, end + 1)
  if (text.length <= LONGEST) return text || null
  const blank = text.lastIndexOf(' ', LONGEST)
  return text.slice(0, blank > LEAST ? blank : LONGEST).trim()
}

export function titleForContent(content: string, now = new Date()): string {
  const title = titleFromContent(content)?.replace(LAST_MARKS, '')
  if (title) return title
  const time = now.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })
  return `Quick Note ${now.toLocaleDateString()} ${time}`
}
