import { indentLess, indentMore } from '@codemirror/commands'
import type { EditorView } from '@codemirror/view'
import {
  Bold,
  Code,
  Hash,
  Heading1,
  Image,
  IndentDecrease,
  IndentIncrease,
  Italic,
  Link,
  List,
  ListChecks,
  Quote,
} from 'lucide-react'
import { getNativePlatformName, hapticLight } from '#core/platform/index.ts'
import { IconButton, useOnScreenKeyboard, type IconShape } from '#core/ui/index.ts'
import {
  setHeadingLevel,
  toggleInlineMarker,
  toggleLinePrefix,
  wrapSelectionInWikilink,
} from '../../extensions/formatting/index.ts'
import type { NotePartProps } from '../note-parts.ts'
import styles from './editor-toolbar.module.css'

const insert = (text: string) => (view: EditorView) => view.dispatch(view.state.replaceSelection(text))

const buttons: [label: string, icon: IconShape, run: (view: EditorView) => unknown][] = [
  ['H1', Heading1, (view) => setHeadingLevel(view, 1)],
  ['Bold', Bold, (view) => toggleInlineMarker(view, '**')],
  ['Italic', Italic, (view) => toggleInlineMarker(view, '_')],
  ['List', List, (view) => toggleLinePrefix(view, '- ')],
  ['Check', ListChecks, (view) => toggleLinePrefix(view, '- [ ] ')],
  ['Quote', Quote, (view) => toggleLinePrefix(view, '> ')],
  ['Code', Code, (view) => toggleInlineMarker(view, '`')],
  ['Wikilink', Link, wrapSelectionInWikilink],
  ['Tag', Hash, insert('#')],
  ['Image', Image, insert('![]()')],
  ['Indent', IndentIncrease, indentMore],
  ['Outdent', IndentDecrease, indentLess],
]

const steps = new Set<unknown>([indentMore, indentLess])

/** On phones, above the keyboard. */
export default function MobileEditorToolbar({ editor: { view } }: NotePartProps) {
  const { open, height } = useOnScreenKeyboard()
  if (!open) return null

  function press(run: (view: EditorView) => unknown) {
    void hapticLight()
    if (view.hasFocus) return void run(view)
    view.focus()
    // The keyboard has to know of the focus first.
    requestAnimationFrame(() => requestAnimationFrame(() => run(view)))
  }
  return (
    <div
      role="toolbar"
      aria-label="Formatting"
      className={styles.aboveKeyboard}
      style={{ bottom: getNativePlatformName() === 'ios' ? height : 'var(--yorv-editor-status-height, 0)' }}
      onPointerDown={(event) => event.preventDefault()}
      onMouseDown={(event) => event.preventDefault()}
    >
      {buttons.map(([label, icon, run]) => (
        <IconButton
          key={label}
          icon={icon}
          label={label}
          data-repeats={steps.has(run) || undefined}
          onClick={() => press(run)}
        />
      ))}
    </div>
  )
}
