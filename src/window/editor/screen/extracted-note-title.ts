const DEFAULT_TITLE = 'Extracted Note'
const LONGEST = 60
/** A title is cut at a blank only if at least this many characters remain. */
const LEAST = 30
/** The number of characters that are read of a line. */
const MOST_READ = 500

/** The Markdown marks of a line. Each is removed once, in this order. */
const marks = [
  /^#{1,6}\s+/,
  /^>\s*/,
  /^- \[[ xX]\]\s+/,
  /^[-*+]\s+/,
  /^\d+\.\s+/,
  /^`{1,3}/,
  /`{1,3}$/,
  /^(?:\*\*|__|~~|==)+/,
  // oxlint-disable-next-line regexp/no-super-linear-move -- it reads at most `MOST_READ` letters
  /(?:\*\*|__|~~|==)+$/,
  // Files whose names begin with a dot are hidden.
  /^\.+/,
]

function shorten(text: string): string {
  if (text.length <= LONGEST) return text
  const cut = text.slice(0, LONGEST).trim()
  const blank = cut.lastIndexOf(' ')
  return blank >= LEAST ? cut.slice(0, blank).trim() : cut
}

/** Removes marks that enclose words in the middle of a line, as in "**Idea**: a boat". */
const withoutPairs = (text: string) => text.replace(/(\*\*|__|~~|==|`)([^*_~=`]+)\1/g, '$2')

/** Replaces links by the words that they show. A note whose name contains brackets or bars could not be linked to. */
const withoutLinks = (text: string) =>
  text
    .replace(/!?\[\[(?:[^[\]|]*\|)?([^[\]|]*)\]\]/g, '$1')
    .replace(/!?\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replaceAll('[', '(')
    .replaceAll(']', ')')
    .replaceAll('|', '-')

const clean = (text: string) =>
  shorten(
    withoutLinks(
      marks.reduce((rest, mark) => rest.replace(mark, ''), withoutPairs(text.trim().slice(0, MOST_READ))),
    ).trim(),
  ) || DEFAULT_TITLE

/** Names a note after its first heading, else after its first line. */
export function deriveExtractedNoteTitle(text: string): string {
  const lines = text.split(/\r?\n/)
  for (const line of lines) {
    const heading = /^#{1,6}\s+(\S.*)$/.exec(line.trim().slice(0, MOST_READ))
    if (heading) return clean(heading[1]!.replace(/(?<!\s)\s+#+$/, ''))
  }
  return clean(lines.find((line) => line.trim()) ?? '')
}
