const LONGEST_WORD = 100
const PUNCTUATION = /[!-/:-@[-`{-~\p{P}]/u
const IDEOGRAPH = /[\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff\u{20000}-\u{2fa1f}]/u
/** Words, and the signs that are one word each. */
const WORDS = new RegExp(
  `${PUNCTUATION.source}|${IDEOGRAPH.source}|(?:(?!${PUNCTUATION.source}|${IDEOGRAPH.source})\\S)+`,
  'gu',
)

/** Cuts texts into the pieces that a model was trained on, given as the lines of its vocabulary. */
export function createTokenizer(vocabulary: string, longest: number): (text: string) => number[] {
  const ids = new Map(vocabulary.split(/\r?\n/).map((piece, id) => [piece, id]))
  const idOf = (piece: string): number => {
    const id = ids.get(piece)
    if (id === undefined) throw new Error(`The vocabulary lacks ${piece}`)
    return id
  }
  const [start, end, unknown] = [idOf('[CLS]'), idOf('[SEP]'), idOf('[UNK]')]

  function cut(word: string): number[] {
    const letters = [...word]
    if (letters.length > LONGEST_WORD) return [unknown]
    const pieces: number[] = []
    for (let from = 0; from < letters.length;) {
      let to = letters.length
      const piece = () => ids.get((from > 0 ? '##' : '') + letters.slice(from, to).join(''))
      while (to > from && piece() === undefined) to--
      if (to === from) return [unknown]
      pieces.push(piece()!)
      from = to
    }
    return pieces
  }

  return (text) => {
    // Letters without their accents, and none that cannot be seen.
    const plain = text
      .toLowerCase()
      .normalize('NFD')
      .replace(/\p{Mn}/gu, '')
      .replace(/(?!\s)[\p{C}\ufffd]/gu, '')
    const tokens = [start]
    for (const [word] of plain.matchAll(WORDS)) {
      tokens.push(...cut(word))
      if (tokens.length >= longest) break
    }
    return [...tokens.slice(0, longest - 1), end]
  }
}
