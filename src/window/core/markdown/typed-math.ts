import type { MarkedExtension, Tokens } from 'marked'
import { mathAt, mathLinesAt, matchMath } from '#shared/markdown/math.ts'

/** Returns where a paragraph ends because the next line begins a formula of several lines. Its first letter is cut off. */
function endBeforeMath(rest: string): number | undefined {
  // Only "$$" reaches over lines, so no other letter matters.
  const text = (rest.startsWith('$') ? '$' : ' ') + rest
  for (const { 1: isBlank, index } of text.matchAll(/\n(?:([ \t]*)\n| {0,3}\$\$)/g)) {
    if (isBlank !== undefined) return undefined
    if (mathLinesAt(text.slice(index + 1), text.slice(0, index))) return index - 1
  }
  return undefined
}

const escapeText = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** Formulas are text as the user has typed them: their signs are no marks of Markdown. */
export const typedMath: MarkedExtension = {
  hooks: {
    emStrongMask(text) {
      let masked = ''
      matchMath(text, 0, text.length, ({ from, to }) => {
        if (mathAt(text, from)) masked += text.slice(masked.length, from) + 'a'.repeat(to - from)
      })
      return masked + text.slice(masked.length)
    },
  },
  extensions: [
    {
      name: 'math',
      level: 'inline',
      start(text) {
        const at = text.indexOf('$')
        return at < 0 ? undefined : at
      },
      tokenizer(text) {
        const raw = text.startsWith('$') && mathAt(text, 0)
        return raw ? { type: 'math', raw } : undefined
      },
      renderer({ raw }: Tokens.Generic) {
        const html = escapeText(raw)
        return this.parser.options.breaks ? html.replaceAll('\n', '<br>') : html
      },
    },
    {
      name: 'mathLines',
      level: 'block',
      start: endBeforeMath,
      tokenizer(text) {
        const raw = mathLinesAt(text)
        return raw ? { type: 'paragraph', raw, text: raw, tokens: this.lexer.inline(raw.trimStart()) } : undefined
      },
    },
  ],
}
