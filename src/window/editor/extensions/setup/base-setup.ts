import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete'
import { defaultKeymap, historyKeymap } from '@codemirror/commands'
import {
  bracketMatching,
  defaultHighlightStyle,
  foldKeymap,
  indentOnInput,
  indentUnit,
  syntaxHighlighting,
} from '@codemirror/language'
import { searchKeymap } from '@codemirror/search'
import { EditorState, Prec, type Extension } from '@codemirror/state'
import {
  crosshairCursor,
  drawSelection,
  dropCursor,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
  rectangularSelection,
  type KeyBinding,
} from '@codemirror/view'
import { findAppBridge } from '#core/runtime/bridge.ts'
import { lineDirectionPlugin } from './line-direction.ts'
import { markdownLanguageSupport } from './markdown-language.ts'
import { pendingPairsExtension } from './pending-pairs.ts'
import { selectionWithinText } from './selection-width.ts'
import { typesByItself } from './type-key.ts'
import { spokenCursor } from './spoken-cursor.ts'
import { steadyCursor } from './steady-cursor.ts'
import { undoSteps } from './undo-steps.ts'
import { unspacedWords } from './unspaced-words.ts'

export interface BaseEditorOptions {
  autoPairBrackets: boolean
  showLineNumbers: boolean
  useTabs: boolean
  tabSize: number
  rightToLeft: boolean
}

/**
 * Stock bindings come before the editor's own, which want these keys for formatting, moving lines and the find panel.
 * Deleting a line must not share a key with opening the boards, nor indenting with going back and forward. Where the
 * backslash has the bracket's place on the keyboard, that took the key that splits the window, too. Who wants to
 * underline must not select what was written before, as the next letter would replace it.
 */
const takenKeys = new Set(
  'Mod-i Mod-/ Shift-Mod-k Alt-ArrowUp Shift-Alt-ArrowUp Alt-ArrowDown Shift-Alt-ArrowDown Mod-f Mod-g F3 Mod-d Mod-[ Mod-] Mod-u'.split(
    ' ',
  ),
)
const withoutTakenKeys = (bindings: readonly KeyBinding[]) => bindings.filter(({ key }) => !key || !takenKeys.has(key))

export const indentUnitFor = (useTabs: boolean, tabSize: number): Extension =>
  Prec.high(indentUnit.of(useTabs ? '\t' : ' '.repeat(tabSize)))

/** On Linux the middle button pastes. */
const startsRectangle = ({ altKey, shiftKey, button }: MouseEvent) =>
  (button === 0 && altKey && shiftKey) || (button === 1 && findAppBridge()?.getPlatform?.() !== 'linux')

/**
 * A dialog that closes gives the focus back, and the browser then puts the cursor at the start of the text.
 * The view notices that only within 200 ms, which a busy window exceeds.
 */
const cursorKeptOnFocus = EditorView.domEventObservers({
  focus: (_event, view) => view.focus(),
  // Otherwise the view takes a key that moves the cursor to the start of a line for the browser's doing.
  keydown(_event, view) {
    const { inputState } = view as unknown as { inputState: { lastFocusTime: number } }
    inputState.lastFocusTime = 0
  },
})

/** An apostrophe stands alone: "the '90s". Languages of code blocks have their own pairs. */
const pairsInProse = Prec.lowest(
  EditorState.languageData.of(() => [{ closeBrackets: { brackets: ['(', '[', '{', '"'] } }]),
)

/** What every text editor has, and the language of the notes. */
export const baseEditorSetup = (options: BaseEditorOptions): Extension[] => [
  options.showLineNumbers ? [lineNumbers(), highlightActiveLineGutter()] : [],
  highlightSpecialChars(),
  undoSteps,
  // The style sheet lets the cursor blink.
  drawSelection({ cursorBlinkRate: 0 }),
  steadyCursor,
  selectionWithinText,
  cursorKeptOnFocus,
  dropCursor(),
  // The text fades towards the edges of the page, and the line that is written must not.
  EditorView.cursorScrollMargin.of({ x: 5, y: 56 }),
  EditorState.allowMultipleSelections.of(true),
  EditorView.clickAddsSelectionRange.of(({ altKey, ctrlKey, metaKey }) => altKey && !ctrlKey && !metaKey),
  EditorView.perLineTextDirection.of(true),
  lineDirectionPlugin,
  options.rightToLeft
    ? [EditorView.editorAttributes.of({ dir: 'rtl' }), EditorView.theme({ '&': { direction: 'rtl' } })]
    : [],
  indentOnInput(),
  syntaxHighlighting(defaultHighlightStyle, { fallback: true }),
  bracketMatching(),
  options.autoPairBrackets ? [pendingPairsExtension, pairsInProse, closeBrackets()] : [],
  rectangularSelection({ eventFilter: startsRectangle }),
  crosshairCursor(),
  highlightActiveLine(),
  unspacedWords,
  keymap.of([
    ...closeBracketsKeymap,
    ...withoutTakenKeys(defaultKeymap),
    ...withoutTakenKeys(searchKeymap),
    ...withoutTakenKeys(historyKeymap),
    ...foldKeymap,
  ]),
  markdownLanguageSupport(),
  EditorState.tabSize.of(options.tabSize),
  indentUnitFor(options.useTabs, options.tabSize),
  typesByItself,
  spokenCursor,
]
