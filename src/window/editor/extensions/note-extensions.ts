import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete'
import { defaultKeymap, history, historyKeymap, indentWithTab } from '@codemirror/commands'
import { markdown, markdownKeymap, markdownLanguage } from '@codemirror/lang-markdown'
import { languages } from '@codemirror/language-data'
import { highlightSelectionMatches, search, searchKeymap } from '@codemirror/search'
import { EditorState, type Extension } from '@codemirror/state'
import { drawSelection, dropCursor, EditorView, keymap, placeholder } from '@codemirror/view'
import { markdownStyle } from './markdown-style.ts'
import { quietMarksExtension } from './quiet-marks.ts'

/** Everything between a note's text and the page; grammars of code blocks are fetched when one appears. */
export const noteExtensions: Extension = [
  history(),
  drawSelection({ cursorBlinkRate: 0 }),
  dropCursor(),
  EditorState.allowMultipleSelections.of(true),
  EditorView.lineWrapping,
  markdown({ base: markdownLanguage, codeLanguages: languages, completeHTMLTags: false }),
  markdownStyle,
  quietMarksExtension,
  closeBrackets(),
  highlightSelectionMatches({ minSelectionLength: 3 }),
  search({ top: true }),
  placeholder('Start writing…'),
  EditorView.contentAttributes.of({ 'aria-label': 'Note', spellcheck: 'false' }),
  keymap.of([...closeBracketsKeymap, ...markdownKeymap, ...defaultKeymap, ...searchKeymap, ...historyKeymap, indentWithTab]),
]

/** Line ends stay as the file has them; a file that mixes them keeps each one. */
export const lineEnds = (text: string) =>
  EditorState.lineSeparator.of(text.includes('\r\n') && !/(^|[^\r])\n/.test(text) ? '\r\n' : '\n')
