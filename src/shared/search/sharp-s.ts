import { foldPathText } from '../paths/index.ts'

// "ß" is written "ss" where the keyboard lacks it, and everywhere in Switzerland. Both are found by either.

/** Equal for texts that a search by name takes for one. */
export const foldSearchText = (text: string): string => foldPathText(text).replaceAll('ß', 'ss')

const MOST_SPELLINGS = 5

/** The word as it is, and as it may be written, too. A long one may have several of them, and mix the two. */
export function sharpSpellings(word: string): string[] {
  const plain = word.replaceAll('ß', 'ss')
  const single = Array.from(plain.matchAll(/ss/g), ({ index }) => `${plain.slice(0, index)}ß${plain.slice(index + 2)}`)
  return [...new Set([word, plain, ...single])].slice(0, MOST_SPELLINGS)
}
