export interface OfferedText {
  text: string
  /** The text is finished, and the model can stop. */
  isComplete: boolean
  /** The last word already occurred before. This may be the start of a loop, which only the next words show. */
  isUncertain: boolean
}

/**
 * Matches the end of a sentence. A word before the full stop needs three letters, which excludes abbreviations such as
 * "Dr.".
 */
const sentenceEnd = /[\p{L}\p{N}]{3}["'”’»)\]*_`]*[.!?…]+["'”’»)\]*_`]*(?=\s)|[。！？][”’」』）]*/u
/** Matches repeated text. Short pieces may occur twice, so they count only from the third time on. */
const loop = /(\D.{5,60}?)\1$|(\D.{1,4}?|0{4})\2{2}$/
const wordAgain = /(?:^|\s)(\S+)\s(?:.*\s)?\1$/i
const threeWordsAgain = /(\s\S+\s\S+\s\S+)(?!\S).*\1$/i
/** Matches addresses and the targets of links, which models invent. */
// oxlint-disable-next-line regexp/no-super-linear-move -- the model writes at most 40 tokens
const address = /[(<]*\b(?:https?\b|www\.|mailto:)|(?<![\p{L}\p{N}_])!?\[(?:[^\]]*\]?$|\[|[^\]]*\]\()|\]\(/u
const openingOf: Partial<Record<string, string>> = { ')': '(', ']': '[', '}': '{' }

/**
 * Returns where the text closes a bracket or quotation mark that was opened before it, or the text's length if it
 * doesn't.
 */
function findClosing(text: string, sign: string): number {
  let open = 0
  for (let at = 0; at < text.length; at++) {
    if (text[at] === openingOf[sign]) open++
    else if (text[at] === sign && --open < 0) return at
  }
  return text.length
}

/** Returns where the first match begins or, if `side` is 1, ends. Returns the text's length if there is no match. */
function find(text: string, pattern: RegExp, side: 0 | 1 = 0): number {
  const found = pattern.exec(text)
  return found ? found.index + side * found[0].length : text.length
}

/** Whether the text ends by repeating the sentence or line before, as small models like to do. */
function repeatsLast(text: string): boolean {
  const [last = '', earlier] = text
    .slice(-600)
    .split(/(?<=[.!?])\s+|\n+/)
    .reverse()
  return earlier?.startsWith(last.trim()) ?? false
}

/**
 * Returns the part of the model's text that Yorv offers to the user: at most one sentence on the same line. It ends
 * before a sign that the text after the cursor already contains, such as a closing bracket.
 */
export function offerText(prefix: string, written: string, suffix: string): OfferedText {
  const [closing] = suffix.split('\n', 1)[0]!.trim()
  // oxlint-disable-next-line regexp/no-super-linear-move -- three letters at most
  const before = /[\p{L}\p{N}]*$/u.exec(prefix.slice(-3))![0]
  const repeated = loop.exec(written)
  const [, long, short] = repeated ?? []
  const [, phrase = ''] = threeWordsAgain.exec(written) ?? []
  const end = Math.min(
    find(written, /\n/),
    find(before + written, sentenceEnd, 1) - before.length,
    closing ? findClosing(written, closing) : written.length,
    repeated ? repeated.index + (long ?? short)!.length : written.length,
    written.length - phrase.length,
  )
  const text = written.slice(0, Math.min(end, find(written, address))).trimEnd()
  return {
    text: repeatsLast(prefix + text) ? '' : text,
    isComplete: end < written.length,
    isUncertain: wordAgain.test(text),
  }
}
