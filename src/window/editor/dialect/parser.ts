import { markdownLanguage } from '@codemirror/lang-markdown'
import type { MarkdownParser } from '@lezer/markdown'
import { noteGrammar } from '#shared/markdown/grammar/index.ts'

/** The grammar of notes, with what the editor's language needs; what notes don't have is left out. */
export const markdownDialectParser = (markdownLanguage.parser as MarkdownParser).configure([
  { remove: ['Subscript', 'Superscript', 'Emoji'] },
  ...noteGrammar,
])
