import { markdownLanguage } from '@codemirror/lang-markdown'
import type { MarkdownParser } from '@lezer/markdown'
import { boundedWork } from './bounded-work.ts'
import { wikiLinkHighlightExtension } from './wikilinks-and-highlights.ts'

/** The common kind with tables, tasks and what else the notes' Markdown knows; what it doesn't know is left out. */
export const markdownDialectParser = (markdownLanguage.parser as MarkdownParser).configure([
  { remove: ['Subscript', 'Superscript', 'Emoji'] },
  wikiLinkHighlightExtension,
  // Last, so that it comes before all others.
  boundedWork,
])
