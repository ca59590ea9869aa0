import { closeCompletion, completionStatus } from '@codemirror/autocomplete'
import { indentLess, indentMore } from '@codemirror/commands'
import { Prec } from '@codemirror/state'
import { EditorView, keymap, type Command, type KeyBinding } from '@codemirror/view'
import { Bold, Code, Heading2, Italic, List, ListChecks, ListOrdered, Minus, Quote, Strikethrough } from 'lucide-react'
import { useEffect, useEffectEvent, useImperativeHandle, useRef, type Ref } from 'react'
import { settingsStore } from '#core/settings/index.ts'
import { IconButton, moveAlong, tabStopsIn, type IconShape } from '#core/ui/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { pastePlainText, slashCommandSource } from '../commands/index.ts'
import { getDocText } from '../dialect/index.ts'
import { editorAutocomplete } from '../extensions/completion/index.ts'
import {
  formatKeymap,
  insertHorizontalRule,
  setHeadingLevel,
  toggleInlineMarker,
  toggleLinePrefix,
} from '../extensions/formatting/index.ts'
import { parseListMarker, shiftListItems } from '../extensions/lists/index.ts'
import { livePreviewExtensions } from '../extensions/live-preview/live-preview-extensions.ts'
import { baseEditorSetup, editorSyntaxColors, emptyText, heldRangesExtension } from '../extensions/setup/index.ts'
import { isInCodeBlock } from '../extensions/setup/code-position.ts'
import '../screen/note.css'
import styles from './capture-editor.module.css'

export interface CaptureEditorHandle {
  focus(): void
}

interface CaptureEditorProps {
  ref?: Ref<CaptureEditorHandle>
  label: string
  initialText: string
  /** The initial text is selected, so that what is typed replaces it. */
  isSelected: boolean
  onChange(text: string): void
  onSubmit(): void
}

const BUTTONS: ([title: string, icon: IconShape, run: (view: EditorView) => unknown] | null)[] = [
  ['Bold', Bold, (view) => toggleInlineMarker(view, '**')],
  ['Italic', Italic, (view) => toggleInlineMarker(view, '_')],
  ['Strikethrough', Strikethrough, (view) => toggleInlineMarker(view, '~~')],
  ['Heading', Heading2, (view) => setHeadingLevel(view, 2)],
  null,
  ['Bullet list', List, (view) => toggleLinePrefix(view, '- ')],
  ['Checkbox', ListChecks, (view) => toggleLinePrefix(view, '- [ ] ')],
  ['Numbered list', ListOrdered, (view) => toggleLinePrefix(view, '1. ')],
  ['Quote', Quote, (view) => toggleLinePrefix(view, '> ')],
  null,
  ['Code', Code, (view) => toggleInlineMarker(view, '`')],
  ['Divider', Minus, insertHorizontalRule],
]

/** Escape closes the capture, and not only a selection or a list that is still being looked for. */
function leaveEscape(view: EditorView): false {
  if (completionStatus(view.state) === 'pending') closeCompletion(view)
  const { main } = view.state.selection
  if (!main.empty) view.dispatch({ selection: { anchor: main.head } })
  return false
}

/** Elsewhere Tab leads out of the text, to the buttons around it. */
const indentListOrCode =
  (direction: 1 | -1): Command =>
  (view) => {
    const { head } = view.state.selection.main
    if (!parseListMarker(view.state.doc.lineAt(head).text) && !isInCodeBlock(view, head)) return false
    return shiftListItems(view, direction) || (direction > 0 ? indentMore(view) : indentLess(view))
  }

const leaveText =
  (step: 1 | -1): Command =>
  ({ contentDOM }) => {
    const stops = tabStopsIn(contentDOM.closest('.capture-card') ?? document.body)
    stops.at((stops.indexOf(contentDOM) + step) % stops.length)?.focus()
    return true
  }

const leavingKeys: KeyBinding[] = [
  { key: 'Tab', run: indentListOrCode(1), shift: indentListOrCode(-1) },
  { key: 'F6', run: leaveText(1), shift: leaveText(-1) },
]

/** A few lines of Markdown that are no note yet, written as in one. */
export function CaptureEditor({ ref, label, initialText, isSelected, onChange, onSubmit }: CaptureEditorProps) {
  const host = useRef<HTMLDivElement>(null)
  const view = useRef<EditorView | null>(null)
  const change = useEffectEvent(onChange)
  const submit = useEffectEvent(onSubmit)

  useEffect(() => {
    const get = settingsStore.getState().getSetting
    const editor = new EditorView({
      parent: host.current!,
      doc: initialText,
      selection: { anchor: isSelected ? 0 : initialText.length, head: initialText.length },
      extensions: [
        Prec.highest(
          keymap.of([
            { key: 'Mod-Enter', run: () => (submit(), true) },
            { key: 'Escape', run: leaveEscape },
          ]),
        ),
        baseEditorSetup({
          autoPairBrackets: get('editor.autoPairBrackets'),
          showLineNumbers: false,
          useTabs: get('editor.useTabs'),
          tabSize: get('editor.tabSize'),
          rightToLeft: get('editor.rightToLeft'),
        }),
        EditorView.lineWrapping,
        editorSyntaxColors,
        livePreviewExtensions,
        heldRangesExtension,
        editorAutocomplete(
          undefined,
          undefined,
          slashCommandSource({
            // Nor is it a part of the note that it may be added to.
            getNotePath: () => null,
            getVaultPath: () => appStore.getState().vaultPath,
            // The others act on an open note, or on the window behind.
            categories: ['formatting', 'time', 'linking', 'template'],
          }),
        ),
        keymap.of(leavingKeys),
        pastePlainText,
        formatKeymap,
        emptyText('Write something...'),
        EditorView.contentAttributes.of({
          'aria-label': label,
          tabindex: '0',
          spellcheck: String(get('editor.spellcheck')),
        }),
        EditorView.updateListener.of((update) => update.docChanged && change(getDocText(update.state.doc))),
      ],
    })
    view.current = editor
    return () => editor.destroy()
  }, [initialText, isSelected, label])
  useImperativeHandle(ref, () => ({ focus: () => view.current?.focus() }), [])

  return (
    <div className={styles.box}>
      <div
        role="toolbar"
        aria-label="Formatting"
        className={styles.tools}
        onKeyDown={(event) => moveAlong(event)}
        // The selection stays, and so does the focus.
        onMouseDown={(event) => event.preventDefault()}
      >
        {BUTTONS.map((button, place) => {
          if (!button) return <i key={place} />
          const [title, icon, run] = button
          return (
            <IconButton
              key={title}
              small
              icon={icon}
              label={title}
              tabIndex={place ? -1 : 0}
              onClick={() => {
                if (!view.current) return
                run(view.current)
                view.current.focus()
              }}
            />
          )
        })}
      </div>
      <div className={`note-surface ${styles.text}`} ref={host} />
    </div>
  )
}
