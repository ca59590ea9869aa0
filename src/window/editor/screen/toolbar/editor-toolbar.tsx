import type { EditorView } from '@codemirror/view'
import {
  Bold,
  ChevronDown,
  CircleX,
  Code,
  Heading1,
  Heading2,
  Heading3,
  Heading4,
  Highlighter,
  Image,
  Info,
  Italic,
  Lightbulb,
  Link,
  List,
  ListChecks,
  ListOrdered,
  Minus,
  PenTool,
  Plus,
  Presentation,
  Quote,
  SquareCode,
  Strikethrough,
  Table,
  TriangleAlert,
  Workflow,
} from 'lucide-react'
import { isMacPlatform } from '#core/platform/index.ts'
import { hasOverlay } from '#core/registry/overlays.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { useSetting } from '#core/settings/index.ts'
import { Icon, IconButton, moveAlong, showMenu, type IconShape } from '#core/ui/index.ts'
import { uiStore } from '#core/workspace/index.ts'
import { formatShortcut } from '#shared/settings/index.ts'
import {
  insertHorizontalRule,
  setHeadingLevel,
  toggleInlineMarker,
  toggleLinePrefix,
  wrapSelectionInCodeFence,
  wrapSelectionInWikilink,
} from '../../extensions/formatting/index.ts'
import type { MarkdownEditor } from '../markdown-editor.ts'
import type { NotePartProps } from '../note-parts.ts'
import {
  insertCalloutBlock,
  insertChosenImage,
  insertMermaidTemplate,
  insertNewDrawing,
  insertTableBlock,
} from './insert-commands.ts'
import styles from './editor-toolbar.module.css'

interface ToolbarEntry {
  label: string
  icon: IconShape
  /** Only shown: the editor has keys of its own. */
  shortcut?: string
  tint?: string
  action(view: EditorView, editor: MarkdownEditor): unknown
}

const keysOf = (shortcut?: string) => (shortcut ? formatShortcut(shortcut, isMacPlatform()) : undefined)

const styleEntries: ToolbarEntry[] = [
  { label: 'Bold', icon: Bold, shortcut: 'mod+b', action: (view) => toggleInlineMarker(view, '**') },
  { label: 'Italic', icon: Italic, shortcut: 'mod+i', action: (view) => toggleInlineMarker(view, '_') },
  { label: 'Inline Code', icon: Code, shortcut: 'mod+e', action: (view) => toggleInlineMarker(view, '`') },
]
const moreStyles: ToolbarEntry[] = [
  {
    label: 'Strikethrough',
    icon: Strikethrough,
    shortcut: 'mod+shift+x',
    action: (view) => toggleInlineMarker(view, '~~'),
  },
  { label: 'Highlight', icon: Highlighter, shortcut: 'mod+shift+h', action: (view) => toggleInlineMarker(view, '==') },
]
const headings = [Heading1, Heading2, Heading3, Heading4].map((icon, index): ToolbarEntry => ({
  label: `Heading ${index + 1}`,
  icon,
  shortcut: `mod+${index + 1}`,
  action: (view) => setHeadingLevel(view, index + 1),
}))
const prefixed = (label: string, icon: IconShape, shortcut: string, prefix: string): ToolbarEntry => ({
  label,
  icon,
  shortcut,
  action: (view) => toggleLinePrefix(view, prefix),
})
const blocks: ToolbarEntry[] = [
  prefixed('Bullet List', List, 'mod+shift+8', '- '),
  prefixed('Numbered List', ListOrdered, 'mod+shift+7', '1. '),
  prefixed('Checklist', ListChecks, 'mod+shift+9', '- [ ] '),
  prefixed('Blockquote', Quote, 'mod+shift+q', '> '),
]
const wikilink: ToolbarEntry = { label: 'Wikilink', icon: Link, action: wrapSelectionInWikilink }
const callout = (label: string, icon: IconShape, tint: string): ToolbarEntry => ({
  label: `${label} Callout`,
  icon,
  tint,
  action: (view) => insertCalloutBlock(view, label),
})
const insertions: ToolbarEntry[] = [
  { label: 'Code Block', icon: SquareCode, action: wrapSelectionInCodeFence },
  { label: 'Table', icon: Table, action: insertTableBlock },
  { label: 'Mermaid Diagram', icon: Workflow, action: insertMermaidTemplate },
  { label: 'Horizontal Rule', icon: Minus, shortcut: 'mod+shift+-', action: insertHorizontalRule },
  { label: 'Image...', icon: Image, action: (_view, editor) => insertChosenImage(editor) },
  { label: 'Drawing...', icon: PenTool, action: (_view, editor) => insertNewDrawing(editor) },
  callout('Tip', Lightbulb, 'var(--success)'),
  callout('Info', Info, 'var(--info)'),
  callout('Warning', TriangleAlert, 'var(--warning)'),
  callout('Error', CircleX, 'var(--danger)'),
]

function present({ text, path }: MarkdownEditor) {
  if (text) sendWindowEvent('presentation-open', { content: text, path, source: 'toolbar' })
}

/** Formats what is selected, and inserts blocks. A press leaves the focus and the selection in the text. */
export default function EditorToolbar({ editor }: NotePartProps) {
  const isReadOnly = uiStore((state) => state.previewMode)
  const [presentKeys] = useSetting('shortcuts.presentNote')

  function run({ action }: ToolbarEntry) {
    action(editor.view, editor)
    editor.view.focus()
  }
  const button = (entry: ToolbarEntry) => (
    <IconButton
      key={entry.label}
      icon={entry.icon}
      label={entry.label}
      keys={keysOf(entry.shortcut)}
      disabled={isReadOnly}
      tabIndex={entry === styleEntries[0] ? 0 : -1}
      onClick={() => run(entry)}
    />
  )
  const dropDown = (label: string, icon: IconShape, entries: ToolbarEntry[]) => (
    <button
      type="button"
      className={`icon-button ${styles.drops}`}
      aria-label={label}
      data-tip={label}
      aria-haspopup="menu"
      disabled={isReadOnly}
      tabIndex={-1}
      onClick={({ currentTarget }) =>
        void showMenu(
          entries.map((entry) => ({
            label: entry.label,
            icon: entry.icon,
            tint: entry.tint,
            keys: keysOf(entry.shortcut),
            run: () => run(entry),
          })),
          currentTarget,
        )
      }
    >
      <Icon of={icon} />
      <Icon of={ChevronDown} small />
    </button>
  )
  const divider = <i className={styles.divider} />

  return (
    <div
      role="toolbar"
      aria-label="Formatting"
      className={styles.toolbar}
      onMouseDown={(event) => event.preventDefault()}
      onKeyDown={(event) => moveAlong(event)}
    >
      {styleEntries.map(button)}
      {dropDown('More formatting', Strikethrough, moreStyles)}
      {divider}
      {headings.map(button)}
      {dropDown('Lists & blocks', List, blocks)}
      {divider}
      {button(wikilink)}
      {dropDown('Insert', Plus, insertions)}
      {hasOverlay('presentation') && (
        <>
          {divider}
          <IconButton
            icon={Presentation}
            label="Present"
            keys={keysOf(presentKeys)}
            tabIndex={isReadOnly ? 0 : -1}
            onClick={() => present(editor)}
          />
        </>
      )}
    </div>
  )
}
