import { micromark } from 'micromark'
import { gfm, gfmHtml } from 'micromark-extension-gfm'

const options = {
  allowDangerousHtml: true,
  allowDangerousProtocol: true,
  extensions: [gfm()],
  htmlExtensions: [gfmHtml()],
}

/**
 * Markdown with tables, task lists, strikethrough, bare addresses and footnotes as HTML. HTML in the text passes
 * through unchanged: whatever is shown in a page has to go through `sanitizeHtml` first.
 */
export const markdownToHtml = (text: string): string => micromark(text, options)
