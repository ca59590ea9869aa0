import { linkEmbedsThatName } from '#shared/markdown/index.ts'

const MARK = /\u0002(\d+)\u0003/g

/** Escapes mean something only inside a string; anywhere else in a script they are an error. */
const escaped = (text: string) =>
  Array.from({ length: text.length }, (_, index) => {
    const code = text.charCodeAt(index).toString(16)
    return code.length > 2 ? `\\u${code.padStart(4, '0')}` : `\\x${code.padStart(2, '0')}`
  }).join('')

/**
 * Texts that come from the user's notes and clipboard. While the scripts of a template are found and compiled they are
 * only marks in it, so that nothing in them can run.
 */
export class HeldTexts {
  readonly #texts: string[] = []

  readonly hold = (text: string): string => `\u0002${this.#texts.push(text) - 1}\u0003`

  /**
   * Puts links in place of pictures of other hosts whose address would get one of the texts: the template's author could
   * read it there as soon as the note is shown.
   */
  async keepFromPictures(text: string): Promise<string> {
    if (!this.#texts.length) return text
    // Markdown allows no control characters in an address, so words stand for the marks.
    const word = `held-${crypto.randomUUID()}-`
    const linked = await linkEmbedsThatName(text.replace(MARK, `${word}$1-`), word)
    return linked.replace(new RegExp(`${word}(\\d+)-`, 'g'), '\u0002$1\u0003')
  }

  restore(text: string): string {
    return text.replace(MARK, (mark, index) => this.#texts[Number(index)] ?? mark)
  }

  /** For the strings of a script. */
  restoreInCode(code: string): string {
    return code.replace(MARK, (mark, index) => escaped(this.#texts[Number(index)] ?? mark))
  }
}
