import { markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { Language } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { sharedDocumentParser, syntaxTreeField } from '#editor/dialect/index.ts'

const base = new Language(markdownLanguage.data, sharedDocumentParser, [], 'markdown')

/** Grammars of code blocks are fetched when one appears. */
export const markdownLanguageSupport = () => [syntaxTreeField, markdown({ base, codeLanguages: languages })]
