import type { EditorView } from '@codemirror/view'
import {
  Bold,
  Brackets,
  Code,
  Heading1,
  Heading2,
  Heading3,
  Heading4,
  Highlighter,
  Italic,
  Link,
  List,
  ListOrdered,
  ListTodo,
  Quote,
  Scissors,
  Sparkles,
  SquareCheck,
  SquareCode,
  Strikethrough,
} from 'lucide-react'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import type { IconShape } from '#core/ui/index.ts'
import {
  insertMarkdownLink,
  setHeadingLevel,
  toggleInlineMarker,
  toggleLinePrefix,
  wrapSelectionInCodeFence,
  wrapSelectionInWikilink,
  type InlineMarker,
} from '../extensions/formatting/index.ts'
import {
  dispatchSelectionAiTransform,
  SELECTION_AI_TRANSFORM_KINDS,
  SELECTION_AI_TRANSFORM_TITLES,
} from './transform-request.ts'

export interface SelectionToolbarAction {
  /** Telemetry also uses this id. */
  id: string
  label: string
  icon: IconShape
  /** Returns whether it did anything. */
  run(view: EditorView): boolean
}

type Run = SelectionToolbarAction['run']

const action = (id: string, label: string, icon: IconShape, run: Run): SelectionToolbarAction => ({
  id,
  label,
  icon,
  run,
})
const marker =
  (mark: InlineMarker): Run =>
  (view) =>
    toggleInlineMarker(view, mark)
const prefix =
  (text: string): Run =>
  (view) =>
    toggleLinePrefix(view, text)

function selectedWords({ state }: EditorView): string | null {
  const { from, to } = state.selection.main
  const text = state.sliceDoc(from, to)
  return text.trim() ? text : null
}

function captureTask(view: EditorView): boolean {
  const text = selectedWords(view)
  if (text === null) return false
  view.dispatch({ selection: { anchor: view.state.selection.main.to } })
  sendWindowEvent('yorv:text-capture-request', { kind: 'task', source: 'selection_toolbar', text })
  return true
}

function extractNote(view: EditorView): boolean {
  if (selectedWords(view) === null) return false
  sendWindowEvent('yorv:extract-selection-to-new-note', { source: 'selection_toolbar' })
  return true
}

export const SELECTION_TOOLBAR_ACTIONS = {
  format: [
    action('bold', 'Bold', Bold, marker('**')),
    action('italic', 'Italic', Italic, marker('_')),
    action('strikethrough', 'Strikethrough', Strikethrough, marker('~~')),
    action('highlight', 'Highlight', Highlighter, marker('==')),
    action('wikilink', 'Wikilink', Brackets, wrapSelectionInWikilink),
    action('inline_code', 'Inline code', Code, marker('`')),
    action('code_block', 'Code block', SquareCode, wrapSelectionInCodeFence),
  ],
  headings: [Heading1, Heading2, Heading3, Heading4].map((icon, index) =>
    action(`heading_${index + 1}`, `Heading ${index + 1}`, icon, (view) => setHeadingLevel(view, index + 1)),
  ),
  more: [
    action('link', 'URL link', Link, insertMarkdownLink),
    action('bullet_list', 'Bullet list', List, prefix('- ')),
    action('numbered_list', 'Numbered list', ListOrdered, prefix('1. ')),
    action('task_list', 'Task list', ListTodo, prefix('- [ ] ')),
    action('quote', 'Quote', Quote, prefix('> ')),
  ],
  ai: SELECTION_AI_TRANSFORM_KINDS.map((kind) => {
    const label = kind === 'custom' ? 'Custom instruction…' : SELECTION_AI_TRANSFORM_TITLES[kind]
    return action(`ai_${kind}`, label, Sparkles, dispatchSelectionAiTransform(kind))
  }),
  compact: [
    action('mobile_task', 'Task', SquareCheck, captureTask),
    action('mobile_extract_note', 'Extract note', Scissors, extractNote),
  ],
} satisfies Record<string, SelectionToolbarAction[]>
