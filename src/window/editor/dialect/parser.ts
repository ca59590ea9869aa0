import { GFM, parser } from '@lezer/markdown'
import { wikiLinkHighlightExtension } from './wikilinks-and-highlights.ts'

/** What the notes' Markdown knows beyond the common kind; the editor's language is set up with the same list. */
export const markdownDialect = [GFM, wikiLinkHighlightExtension]

export const markdownDialectParser = parser.configure(markdownDialect)
