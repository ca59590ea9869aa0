import { markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { languages } from '@codemirror/language-data'
import { markdownDialect } from '#editor/dialect/index.ts'

/** Grammars of code blocks are fetched when one appears. */
export const markdownLanguageSupport = () =>
  markdown({ base: markdownLanguage, extensions: markdownDialect, codeLanguages: languages })
