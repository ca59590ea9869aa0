import type { MarkedExtension, Parser, Token, Tokens } from 'marked'

interface Footnote {
  content: Token[]
  /** The footnote's number in the order of first references, or 0 before its first reference. */
  number: number
  references: number
}

/** A line that ends a paragraph, although no blank line stands before it. */
const BLOCK_START = String.raw` {0,3}(?:\[\^|#|>|\x60{3}|~{3}|[-*+] |\d+[.)] |\|)`
/** Matches the definition of a footnote, with the following lines of its first paragraph and all indented lines. */
const DEFINITION = new RegExp(
  String.raw`^ {0,3}\[\^([^\]\s]+)\]:[ \t]*(?![ \t])([^\n]*(?:\n(?!${BLOCK_START})[ \t]*\S[^\n]*)*` +
    String.raw`(?:\n(?:[ \t]*\n)*(?: {4}|\t)[ \t]*\S[^\n]*)*)(?:\n|$)`,
)
/** Matches the end of a paragraph: a blank line or the next definition. */
const PARAGRAPH_END = /\n(?:([ \t]*\n)| {0,3}\[\^[^\]\s]+\]:)/

const keyOf = (label: string) => label.toLowerCase()

/** For one text: definitions are gathered while it is read, and written at its end in the order of their references. */
export function collectFootnotes() {
  const footnotes = new Map<string, Footnote>()
  const referenced: Footnote[] = []

  const extension: MarkedExtension = {
    extensions: [
      {
        name: 'footnoteDefinition',
        level: 'block',
        start(text) {
          const end = PARAGRAPH_END.exec(text)
          return end && end[1] === undefined ? end.index : undefined
        },
        tokenizer(text) {
          const [raw, label, body] = DEFINITION.exec(text) ?? []
          if (!raw) return undefined
          const { state } = this.lexer
          const { top } = state
          // Paragraphs in it are some, even when it stands in a list.
          state.top = true
          const content = this.lexer.blockTokens(body!.replace(/\n(?: {4}|\t)/g, '\n'), [])
          state.top = top
          if (!footnotes.has(keyOf(label!))) footnotes.set(keyOf(label!), { content, number: 0, references: 0 })
          return { type: 'footnoteDefinition', raw }
        },
        renderer: () => '',
      },
      {
        name: 'footnoteReference',
        level: 'inline',
        tokenizer(text) {
          const [raw, label] = /^\[\^([^\]\s]{1,200})\]/.exec(text) ?? []
          return raw && footnotes.has(keyOf(label!)) ? { type: 'footnoteReference', raw, label } : undefined
        },
        renderer({ label }: Tokens.Generic) {
          const footnote = footnotes.get(keyOf(label))!
          footnote.number ||= referenced.push(footnote)
          const { number } = footnote
          const id = `fnref-${number}${++footnote.references > 1 ? `-${footnote.references}` : ''}`
          return `<sup><a href="#fn-${number}" id="${id}" role="doc-noteref">${number}</a></sup>`
        },
      },
    ],
  }

  /** Comes after the text has been written: only then is it known which footnotes it refers to. */
  function writeFootnotes(
    write: (tokens: Token[]) => ReturnType<Parser['parse']>,
    attributesOf: (tokens: Token[]) => string = () => '',
  ): string {
    let items = ''
    // The list grows while footnotes refer to others.
    for (const footnote of referenced) {
      const content = write(footnote.content).trimEnd()
      const back = ` <a href="#fnref-${footnote.number}" role="doc-backlink">↩</a>`
      const inside = content.endsWith('</p>') ? `${content.slice(0, -4)}${back}</p>` : content + back
      items += `<li id="fn-${footnote.number}"${attributesOf(footnote.content)}>\n${inside}\n</li>\n`
    }
    return items && `<section class="footnotes" role="doc-endnotes">\n<ol>\n${items}</ol>\n</section>\n`
  }

  return { extension, writeFootnotes }
}
