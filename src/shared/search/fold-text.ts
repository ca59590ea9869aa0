const PLAIN = /^[\0-\x7f]*$/
/** Accents of letters. Vowel signs and marks of other scripts belong to their words. */
const ACCENTS = /[\u0300-\u036f]/g
const DOUBLE_LETTERS: Record<string, string> = { ß: 'ss', œ: 'oe', æ: 'ae' }
const SIGNS = /[ßœæ‘’‚‛ʼ′“”„‟″«»]/g

/** Makes texts equal that a search takes for the same: without case and accents, and with the signs of the keyboard. */
export function foldSearchText(text: string): string {
  if (PLAIN.test(text)) return text.toLowerCase()
  return text
    .toLowerCase()
    .normalize('NFD')
    .replace(ACCENTS, '')
    .normalize('NFC')
    .replace(SIGNS, (sign) => DOUBLE_LETTERS[sign] ?? (/[“”„‟″«»]/.test(sign) ? '"' : "'"))
}

const MOST_SPELLINGS = 5

/**
 * Returns a word with its other spellings, since keyboards may lack "ß", "œ" and "æ". A long word may have several of
 * them and mix the spellings.
 */
export function spellingsOfWord(word: string): string[] {
  const plain = word.replace(/[ßœæ]/g, (letter) => DOUBLE_LETTERS[letter]!)
  const single = Object.entries(DOUBLE_LETTERS).flatMap(([letter, double]) =>
    Array.from(
      plain.matchAll(new RegExp(double, 'g')),
      ({ index }) => plain.slice(0, index) + letter + plain.slice(index + 2),
    ),
  )
  return [...new Set([word, plain, ...single])].slice(0, MOST_SPELLINGS)
}
