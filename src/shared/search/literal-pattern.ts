import { foldSearchText } from './fold-text.ts'

// A search for plain text finds its words however a note spells them. Each letter of the pattern therefore stands for all
// letters that `foldSearchText` takes for the same.

/** Latin, Greek and Cyrillic letters, and quotation marks. */
const SPELLED_DIFFERENTLY = [
  [0x80, 0x52f],
  [0x1e00, 0x1fff],
  [0x2018, 0x2033],
] as const

/** By the folded text, the single characters that are folded to it. */
let spellings: Map<string, string[]> | undefined

function spellingsOf(folded: string): readonly string[] {
  if (!spellings) {
    spellings = new Map()
    for (const [first, last] of SPELLED_DIFFERENTLY) {
      for (let code = first; code <= last; code++) {
        const character = String.fromCharCode(code)
        const plain = foldSearchText(character)
        if (plain === '' || plain === character) continue
        spellings.set(plain, [...(spellings.get(plain) ?? []), character])
      }
    }
  }
  return spellings.get(folded) ?? []
}

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

/** The parts of a folded text that may be spelled differently. */
const partsOf = (folded: string): string[] => folded.match(/ss|oe|ae|[^]/gu) ?? []

/** Builds a pattern of the parts of a text. `spell` returns the pattern of one character and its other spellings. */
const buildPattern = (text: string, accents: string, spell: (plain: string, others: readonly string[]) => string) =>
  partsOf(foldSearchText(text))
    .map((part) => {
      const letters = Array.from(
        part,
        (letter) => spell(letter, spellingsOf(letter)) + (/\p{L}/u.test(letter) ? accents : ''),
      )
      return letters.length > 1 ? `(?:${letters.join('')}|${spell('', spellingsOf(part))})` : letters[0]
    })
    .join('')

/** For the text of a note. Use it with the flag "i". */
export const literalPattern = (text: string): string =>
  buildPattern(text, '[\\u0300-\\u036f]*', (plain, others) =>
    others.length ? `[${plain}${others.join('')}]` : escaped(plain),
  )

const hex = (byte: number) => `\\x${byte.toString(16).padStart(2, '0')}`

const utf8 = new TextEncoder()
/** The characters of the bytes from 0x80 on in old Western files. */
const westernCharacters = () =>
  new TextDecoder('windows-1252').decode(Uint8Array.from({ length: 128 }, (_, at) => at + 128))

/** For the bytes of a file, each read as one character, in UTF-8 or an old Western encoding. */
export function literalBytePattern(text: string): string {
  const western = westernCharacters()
  return buildPattern(text, '(?:\\xcc[\\x80-\\xbf]|\\xcd[\\x80-\\xaf])*', (plain, others) => {
    /** By the first bytes of a character, its possible last ones. */
    const lastBytes = new Map<string, string>()
    const add = (bytes: Iterable<number>) => {
      const all = Array.from(bytes, hex)
      const start = all.slice(0, -1).join('')
      lastBytes.set(start, (lastBytes.get(start) ?? '') + all.at(-1)!)
    }
    for (const character of plain ? [plain, ...others] : others) {
      add(utf8.encode(character))
      const at = western.indexOf(character)
      if (at >= 0) add([at + 128])
    }
    return `(?:${Array.from(lastBytes, ([start, last]) => `${start}[${last}]`).join('|')})`
  })
}
