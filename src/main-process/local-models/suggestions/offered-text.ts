export interface OfferedText {
  text: string
  /** Whatever the model writes from here on isn't wanted. */
  isComplete: boolean
  /** Its last word came before, which may be the start of a loop: what follows decides. */
  isUncertain: boolean
}

/** Abbreviations such as "Dr." are shorter. */
const sentenceEnd = /[\p{L}\p{N}]{3}["'”’»)\]*_`]*[.!?…]+["'”’»)\]*_`]*(?=\s)|[。！？][”’」』）]*/u
/** What is short may come twice. */
const loop = /(\D.{5,60}?)\1$|(\D.{1,4}?|0{4})\2{2}$/
const wordAgain = /(?:^|\s)(\S+)\s(?:.*\s)?\1$/i
const threeWordsAgain = /(\s\S+\s\S+\s\S+)(?!\S).*\1$/i
/** Models invent addresses and the targets of links. */
const address = /[(<]*\b(?:https?\b|www\.|mailto:)|(?<![\p{L}\p{N}_])!?\[(?:[^\]]*\]?$|\[|[^\]]*\]\()|\]\(/u
const openingOf: Partial<Record<string, string>> = { ')': '(', ']': '[', '}': '{' }

/** Where a text closes what was open before it: at its end, if it doesn't. */
function findClosing(text: string, sign: string): number {
  let open = 0
  for (let at = 0; at < text.length; at++) {
    if (text[at] === openingOf[sign]) open++
    else if (text[at] === sign && --open < 0) return at
  }
  return text.length
}

/** Where the first match begins or, with `side` 1, ends. */
function find(text: string, pattern: RegExp, side: 0 | 1 = 0): number {
  const found = pattern.exec(text)
  return found ? found.index + side * found[0].length : text.length
}

/** Models of this size like to say the last sentence or line again. */
function repeatsLast(text: string): boolean {
  const [last = '', earlier] = text
    .slice(-600)
    .split(/(?<=[.!?])\s+|\n+/)
    .reverse()
  return earlier?.startsWith(last.trim()) ?? false
}

/**
 * What can be offered of the text that the model has written behind `prefix` so far: no more than a sentence of the
 * same line. It ends before the sign that closes something behind the cursor.
 */
export function offerText(prefix: string, written: string, suffix: string): OfferedText {
  const [closing] = suffix.split('\n', 1)[0]!.trim()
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
