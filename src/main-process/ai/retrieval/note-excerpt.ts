import { foldSearchText, unspacedWords } from '#shared/search/index.ts'

const LONGEST_EXCERPT = 4000

/** Part of a note, small enough to have one subject. */
interface Passage {
  text: string
  /** The heading above it; empty if the passage begins with one. */
  heading: string
}

const LONG_ENOUGH = 250
const LONGEST_PASSAGE = 1000
/** Lines with their ends; longer ones in pieces. */
const LINES = new RegExp(`.{1,${LONGEST_PASSAGE - 1}}(?:\\s|$)|\\S{1,${LONGEST_PASSAGE}}|\\s`, 'g')
const HEADING = /^#{1,6}[^\S\n]+\S/

/** Cuts at headings and blank lines, or between any two lines where there are none for long. */
function splitIntoPassages(content: string): Passage[] {
  const passages: Passage[] = []
  let passage: Passage = { text: '', heading: '' }
  let heading = ''
  for (const [line] of content.matchAll(LINES)) {
    const isHeading = HEADING.test(line)
    const { length } = passage.text
    if (isHeading || length + line.length > LONGEST_PASSAGE || (length >= LONG_ENOUGH && !line.trim())) {
      passages.push(passage)
      passage = { text: '', heading: isHeading ? '' : heading }
    }
    if (isHeading) heading = line.trimEnd()
    passage.text += line
  }
  return [...passages, passage].filter(({ text }) => text.trim())
}

const WORD = /[\p{L}\p{N}]+/gu

/** How much each text has of the question's words. A word says the more, the fewer texts hold it. */
function scoreTexts(texts: readonly string[], question: string): number[] {
  const scores = texts.map(() => 0)
  for (const word of new Set([
    ...(foldSearchText(question).match(WORD) ?? []),
    ...unspacedWords(question).map(foldSearchText),
  ])) {
    const holding = texts.flatMap((text, at) => (text.includes(word) ? at : []))
    for (const at of holding) scores[at]! += Math.log(texts.length / holding.length)
  }
  return scores
}

/** The words alone, since other characters may be between them, such as a snippet's marks, Markdown or spaces. */
const wordsIn = (text: string) => (text.toLowerCase().match(WORD) ?? []).map((word) => ` ${word}`).join('')

/** Returns in which passage the words of a search result's snippet begin, or -1. */
function findSnippet(passages: readonly Passage[], snippet: string): number {
  const words = passages.map(({ text }) => wordsIn(text))
  const place = words.join('').indexOf(wordsIn(snippet).slice(1) || '\n')
  let end = 0
  return words.findIndex((text) => (end += text.length) > place && place >= 0)
}

/** What the model reads of a note: a short one whole, else the place of the hit and the passages that fit the question. */
export function buildNoteExcerpt(
  content: string,
  snippet: string,
  question: string,
  mostRoom = LONGEST_EXCERPT,
): string {
  const longest = Math.min(mostRoom, LONGEST_EXCERPT)
  if (content.length <= longest) return content
  const passages = splitIntoPassages(content)
  const texts = passages.map(({ heading, text }) => (heading ? `${heading}\n${text}` : text))
  const scores = scoreTexts(texts.map(foldSearchText), question)
  const place = findSnippet(passages, snippet)
  if (place >= 0) scores[place] = Infinity

  const chosen: string[] = []
  let room = longest
  for (const at of [...texts.keys()].toSorted((one, other) => scores[other]! - scores[one]!)) {
    if (room <= 0) break
    chosen[at] = texts[at]!.slice(0, room)
    room -= texts[at]!.length + 1
  }
  return chosen.filter(Boolean).join('\n')
}
