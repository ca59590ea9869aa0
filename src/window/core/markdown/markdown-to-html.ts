import { Marked, type MarkedOptions } from 'marked'
import { collectFootnotes } from './footnotes.ts'
import { DirectedRenderer, directionAttribute } from './directed-renderer.ts'
import { lineOptions, withShortBlanks } from './line-tokenizer.ts'
import { typedMath } from './typed-math.ts'

function convert(text: string, options: MarkedOptions, directions: boolean): string {
  const marked = new Marked(text.includes('$') ? typedMath : {})
  if (!text.includes('[^')) return marked.parse(text, { ...options, async: false })
  const { extension, writeFootnotes } = collectFootnotes()
  marked.use(extension).setOptions(options)
  const html = marked.parser(marked.lexer(text))
  return html + writeFootnotes((tokens) => marked.parser(tokens), directions ? directionAttribute : undefined)
}

export interface HtmlOptions {
  /** Whether a line ends only where Markdown says so, and not as the editor shows it; true when left out. */
  strictLineBreaks?: boolean
  /** Whether each block says in which direction it runs, for pages that don't know the note's language. */
  directions?: boolean
}

/**
 * Markdown with tables, task lists, strikethrough, bare addresses and footnotes as HTML. Formulas stay as typed. HTML in
 * the text passes through unchanged: whatever is shown in a page has to go through `sanitizeHtml` first.
 */
export function markdownToHtml(
  text: string,
  { strictLineBreaks = true, directions = false }: HtmlOptions = {},
): string {
  try {
    const options = { ...lineOptions(strictLineBreaks), ...(directions && { renderer: new DirectedRenderer() }) }
    return convert(strictLineBreaks ? text : withShortBlanks(text), options, directions)
  } catch (error) {
    // Quotes in thousands of quotes: no note, but nothing that may keep anybody from copying it.
    if (!(error instanceof RangeError)) throw error
    return `<pre>${text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</pre>\n`
  }
}
