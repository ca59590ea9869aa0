import { Marked, Renderer } from 'marked'
import { lineOptions, withShortBlanks } from '#core/markdown/line-tokenizer.ts'
import { typedMath } from '#core/markdown/typed-math.ts'
import { replaceCitations } from '#shared/citations.ts'

const never = () => undefined

const isWebAddress = (address: string) => /^(?:https?:\/\/|mailto:)/i.test(address)

const plain = new Renderer()
const asWritten = (text: string) => plain.text({ type: 'text', raw: text, text })

const createReader = (sourceIds?: readonly string[]) =>
  new Marked().setOptions(lineOptions(false)).use(typedMath, {
    tokenizer: {
      // Markup stays text, as does "[S1]: Plan". While a list arrives, its first "-" underlines no heading.
      html: never,
      tag: never,
      def: never,
      lheading: never,
      emStrong(text) {
        // The end of a file name
        if (/^\*\.\w/.test(text)) return undefined
        // Many models write "**Note: **", and bold words with a colon right before a Chinese character.
        const [raw, words = ''] = /^\*\*(?!\s)([^*]+)\*\*/.exec(text) ?? []
        return raw ? { type: 'strong', raw, text: words, tokens: this.lexer.inlineTokens(words) } : false
      },
    },
    renderer: {
      text(token) {
        if ('tokens' in token && token.tokens) return false
        return replaceCitations(plain.text(token), (ids, mark) => {
          const known = sourceIds ? ids.filter((id) => sourceIds.includes(id)) : ids
          // In small letters it is a word of the text.
          if (!known.length || mark.includes('s')) return mark
          return known.map((id) => `<span class="ask-brain-citation">${id}</span>`).join('')
        })
      },
      link: ({ href, raw }) => !isWebAddress(href) && asWritten(raw),
      // A picture's address could carry away what the model has read.
      image({ href, text, raw }) {
        const tokens = [{ type: 'text', raw, text: text || href }]
        return this.parser.parseInline([{ type: 'link', raw, href, text, tokens }])
      },
      checkbox: ({ checked }) =>
        `<span class="ask-brain-task" role="img" aria-label="${checked ? 'Done' : 'To do'}">${checked ? '✓' : ''}</span>`,
    },
  })

/**
 * Returns each block of an answer as HTML, which loads nothing. While the answer is coming, only the last one changes.
 * With `sourceIds`, only these are sources.
 */
export function renderAnswer(answer: string, sourceIds?: readonly string[]): string[] {
  const reader = createReader(sourceIds)
  try {
    return reader.lexer(withShortBlanks(answer)).flatMap((token) => reader.parser([token]).trim() || [])
  } catch (error) {
    // Quotes in thousands of quotes.
    if (!(error instanceof RangeError)) throw error
    return [asWritten(answer)]
  }
}
