// This comes first, so that the styles of single lines come later and override it.
import './note.css'
import './toolbar/register-toolbar.tsx'
import './vim-status.tsx'
import { LockedItem } from '#core/notes/locked-item.tsx'
import { isNativeMobile } from '#core/platform/index.ts'
import { useSetting } from '#core/settings/index.ts'
import { Button, Callout } from '#core/ui/index.ts'
import {
  activeTabIdOf,
  appStore,
  findTab,
  isUnlocked,
  type PaneId,
  uiController,
  uiStore,
} from '#core/workspace/index.ts'
import { isImagePath, isPdfPath, stripLockedSuffix } from '#shared/paths/index.ts'
import { useDropZone, type DropKind } from './editor-pane.ts'
import { ImageFileView, PdfFileView } from './file-views.tsx'
import { IndexingSpinner } from './indexing-spinner.tsx'
import type { MarkdownEditor, ShownNote } from './markdown-editor.ts'
import { NoteFooter } from './note-footer.tsx'
import { NoteHead } from './note-head.tsx'
import { noteParts } from './note-parts.ts'
import { NoteStatus } from './note-status.tsx'
import { ONLY_READABLE } from './preview-only.ts'
import { SidePanels } from './side-panels.tsx'
import { UnreadableNote, WordsForUnreadable } from './unreadable-note.tsx'
import { useNoteEditor } from './use-note-editor.ts'

interface EditorProps {
  paneId?: PaneId
  isFocused?: boolean
  /** Called when the user clicks into the pane. */
  onFocus?(): void
  /** Only one pane has room for panels and the menu of view options. */
  showPanels?: boolean
}

const dropHints: Record<DropKind, string> = {
  image: 'Drop to insert image',
  media: 'Drop to embed file',
  file: 'Drop to attach file',
  note: 'Drop to insert link',
}

const OnlyReadable = ({ isWriteProtected }: Pick<ShownNote, 'isWriteProtected'>) => (
  <div className="only-readable">
    <Callout kind="warning" title={ONLY_READABLE}>
      {isWriteProtected
        ? 'Its file or folder is read-only, or belongs to another user.'
        : 'It is not UTF-8 text. Saved by Yorv, it would no longer open in the program that it comes from.'}
    </Callout>
  </div>
)

interface PartsProps {
  of: Pick<typeof noteParts.toolbars, 'entries'>
  editor: MarkdownEditor | null
  path: string
}

const Parts = ({ of, editor, path }: PartsProps) =>
  editor && of.entries.map(({ id, View }) => <View key={id} editor={editor} path={path} />)

/** What has to be known before one types. */
function Warning({ shown, path }: { shown: ShownNote; path: string }) {
  if (shown.state === 'unreadable' && shown.takesWords) return <WordsForUnreadable path={path} />
  if (shown.state !== 'loaded' || shown.isWritable) return null
  return <OnlyReadable isWriteProtected={shown.isWriteProtected} />
}

/** What a note shows instead of its text. */
function InPlaceOfText({ shown: { state, takesWords }, path }: { shown: ShownNote; path: string }) {
  if (state === 'locked') return <LockedItem path={path} />
  if (state === 'unreadable') return takesWords ? null : <UnreadableNote path={path} />
  if (state !== 'loading') return null
  return (
    <div className="note-loading">
      <IndexingSpinner />
    </div>
  )
}

const LeaveZenMode = () => (
  <Button kind="plain" className="leave-zen" onClick={() => uiController.toggleZenMode()}>
    Exit
  </Button>
)

interface NoteProps {
  tabId: string
  path: string
  isFocused: boolean
  showPanels: boolean
}

function Note({ tabId, path, isFocused, showPanels }: NoteProps) {
  const { host, editor, shown, isHidden, views } = useNoteEditor(tabId, path, isFocused)
  const { over, handlers } = useDropZone(editor)
  const { view } = views
  const isAlone = view?.standsAlone === true
  const zenMode = uiStore((store) => store.zenMode)
  const [showStatusBar] = useSetting('appearance.showStatusBar')
  const isResting = appStore((store) => store.splitView.enabled) && !isFocused

  // The parts around the text are left out when there is none.
  const note = isHidden || !editor ? null : { editor, path }
  const bars = zenMode ? null : note
  return (
    <>
      {!zenMode && (
        <NoteHead {...views} tabId={tabId} path={path} editor={editor} isResting={isResting} hasMenu={showPanels} />
      )}
      <div className="note-area">
        <div className="note-column">
          {bars && <Parts of={noteParts.toolbars} {...bars} />}
          <Warning shown={shown} path={path} />
          <div className="note-page">
            <div className="note-surface" ref={host} hidden={isHidden || view !== undefined} {...handlers} />
            {view && editor && <view.View editor={editor} path={path} onShowText={() => views.showView(undefined)} />}
            {over && <div className="drop-hint">{dropHints[over]}</div>}
            {!isAlone && <InPlaceOfText shown={shown} path={path} />}
            <Parts of={noteParts.overText} editor={editor} path={path} />
            {zenMode && <LeaveZenMode />}
          </div>
          {note && !isAlone && <NoteFooter {...note} />}
        </div>
        {bars && showPanels && <SidePanels {...bars} />}
      </div>
      {bars && showStatusBar && !isResting && <NoteStatus {...bars} text={shown.text} />}
    </>
  )
}

export default function Editor({ paneId = 'primary', isFocused = true, onFocus, showPanels = true }: EditorProps) {
  const tab = appStore((state) => findTab(state, activeTabIdOf(state, paneId)))
  const path = tab?.path
  let content = null
  const isOpen = appStore((state) => !path || isUnlocked(path, state.unlockedProtectedRoots))
  if (tab && path) {
    const name = stripLockedSuffix(path)
    if ((isImagePath(name) || isPdfPath(name)) && !isOpen) content = <LockedItem path={path} />
    else if (isImagePath(name)) content = <ImageFileView key={path} filePath={path} />
    else if (isPdfPath(name)) content = <PdfFileView key={path} filePath={path} />
    else
      content = <Note tabId={tab.id} path={path} isFocused={isFocused} showPanels={showPanels && !isNativeMobile()} />
  }
  return (
    <section className="editor-screen" onMouseDownCapture={onFocus}>
      {content}
    </section>
  )
}
