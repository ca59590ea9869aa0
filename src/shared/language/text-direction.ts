export type TextDirection = 'auto' | 'ltr' | 'rtl'

const rightToLeft = 'Arabic Hebrew Syriac Thaana'
const leftToRight = `Armenian Bengali Bopomofo Buhid Canadian_Aboriginal Cherokee Cyrillic Devanagari Ethiopic Georgian
  Greek Gujarati Gurmukhi Han Hangul Hanunoo Hiragana Kannada Katakana Khmer Lao Latin Limbu Malayalam Mongolian Myanmar
  Ogham Oriya Runic Sinhala Tagalog Tagbanwa Tamil Telugu Thai Tibetan Yi`
const letters = (scripts: string) => `(?=\\p{L})[${scripts.replace(/(\w+)\s*/g, '\\p{Script=$1}')}]`

/** Digits and signs run with the text around them; Braille has no letters, but a direction. */
const firstStrong = new RegExp(
  `(\\u200f|${letters(rightToLeft)})|\\u200e|\\p{Script=Braille}|${letters(leftToRight)}`,
  'u',
)

/** The direction of the first letter; "auto" when nothing in the text decides it. */
export function detectTextDirection(text: string): TextDirection {
  const strong = firstStrong.exec(text)
  return strong ? (strong[1] ? 'rtl' : 'ltr') : 'auto'
}
