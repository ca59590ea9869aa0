import {
  deleteMarkupBackward,
  insertNewlineContinueMarkupCommand,
  markdown,
  markdownLanguage,
} from '@codemirror/lang-markdown'
import { Language } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { Prec } from '@codemirror/state'
import { keymap } from '@codemirror/view'
import { sharedDocumentParser, syntaxTreeField } from '#editor/dialect/index.ts'
import { dropPendingPairs } from './pending-pairs.ts'

const base = new Language(markdownLanguage.data, sharedDocumentParser, [], 'markdown')

/** The default Markdown keys, except that Enter in an empty item also ends a list within a quote. */
const markdownKeys = Prec.high(
  keymap.of([
    { key: 'Enter', run: dropPendingPairs, shift: dropPendingPairs },
    { key: 'Enter', run: insertNewlineContinueMarkupCommand({ nonTightLists: false }) },
    { key: 'Backspace', run: deleteMarkupBackward },
  ]),
)

/** Grammars of code blocks are fetched when one appears. */
export const markdownLanguageSupport = () => [
  syntaxTreeField,
  markdown({ base, codeLanguages: languages, addKeymap: false }),
  markdownKeys,
]
