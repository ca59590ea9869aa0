import { Marked } from 'marked'
import { collectFootnotes } from './footnotes.ts'

const plain = new Marked()

function convert(text: string): string {
  if (!text.includes('[^')) return plain.parse(text, { async: false })
  const { extension, writeFootnotes } = collectFootnotes()
  const marked = new Marked(extension)
  const html = marked.parser(marked.lexer(text))
  return html + writeFootnotes((tokens) => marked.parser(tokens))
}

/**
 * Markdown with tables, task lists, strikethrough, bare addresses and footnotes as HTML. HTML in the text passes
 * through unchanged: whatever is shown in a page has to go through `sanitizeHtml` first.
 */
export function markdownToHtml(text: string): string {
  try {
    return convert(text)
  } catch (error) {
    // Quotes in thousands of quotes: no note, but nothing that may keep anybody from copying it.
    if (!(error instanceof RangeError)) throw error
    return `<pre>${text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</pre>\n`
  }
}
