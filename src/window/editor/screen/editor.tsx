// First, so that what dresses single lines comes later and wins.
import './note.css'
import './toolbar/register-toolbar.tsx'
import './vim-status.tsx'
import { ArrowLeft, ArrowRight, FileX } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type ComponentProps } from 'react'
import { createStore, useStore } from 'zustand'
import {
  activeTabIdOf,
  appStore,
  bookmarksController,
  editorPanelsStore,
  findNote,
  findTab,
  isUnlocked,
  navigationController,
  type PaneId,
  uiController,
  uiStore,
  unsavedNotes,
  useNoteAt,
} from '#core/workspace/index.ts'
import { findAppBridge, requireAppBridge } from '#core/runtime/index.ts'
import { takeFirstKeys } from '#core/registry/typed-ahead.ts'
import { LockedItem } from '#core/notes/locked-item.tsx'
import { onboardingExperiment } from '#core/telemetry/index.ts'
import { isNativeMobile, shellController } from '#core/platform/index.ts'
import { tagsController } from '#core/tags/index.ts'
import { exportController } from '#core/export/index.ts'
import { useSetting } from '#core/settings/index.ts'
import { Button, Callout, EmptyState, IconButton } from '#core/ui/index.ts'
import { shortcutKeyOf } from '#shared/shortcut-key.ts'
import { isImagePath, isPdfPath, stripLockedSuffix } from '#shared/paths/index.ts'
import { savingNotes } from '../session/sessions.ts'
import { useDeletedFile } from './deleted-file.ts'
import { EditableTitle } from './editable-title.tsx'
import { useDropZone, type DropKind } from './editor-pane.ts'
import { EditorViewMenu } from './editor-view-menu.tsx'
import { errorCode } from '#shared/result.ts'
import { exportShownNote } from './export-shown-note.ts'
import { extractSelectionToNewNote } from './extract-selection.ts'
import { ImageFileView, PdfFileView } from './file-views.tsx'
import { followRequests } from './follow-requests.ts'
import { LifecycleStatusPicker } from './lifecycle-status.tsx'
import { createAndOpenNote, openPlace } from './linked-notes.ts'
import { IndexingSpinner } from './indexing-spinner.tsx'
import { MarkdownEditor, type ShownNote } from './markdown-editor.ts'
import { resolveLink } from './note-names.ts'
import { NoteFooter } from './note-footer.tsx'
import { noteParts } from './note-parts.ts'
import { opensAsBoard } from './opens-as-board.ts'
import { NoteStatus } from './note-status.tsx'
import { NoteViewSwitch } from './note-view-switch.tsx'
import { extractOutlineHeadings } from './outline-headings.ts'
import { SidePanels } from './side-panels.tsx'

interface EditorProps {
  paneId?: PaneId
  isFocused?: boolean
  /** The user clicks into the pane. */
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

const noNote = createStore<ShownNote>(() => ({ state: 'none', path: null, isWritable: true, text: '' }))

/** One editor for the pane, whatever notes it shows. */
function useMarkdownEditor(tabId: string, path: string) {
  const host = useRef<HTMLDivElement>(null)
  const [editor, setEditor] = useState<MarkdownEditor | null>(null)
  const isOpen = appStore((state) => isUnlocked(path, state.unlockedProtectedRoots))
  // It has to end while it is still in the page, where it can tell how far it is scrolled.
  useLayoutEffect(() => {
    const made = new MarkdownEditor(host.current!)
    setEditor(made)
    return () => made.destroy()
  }, [])
  // Read again when its password is given or taken back.
  useEffect(() => editor?.show(tabId, path), [editor, tabId, path, isOpen])
  const isListed = useNoteAt(path) !== undefined
  const showFound = useEffectEvent(() => {
    if (editor?.shown.getState().state === 'unreadable') editor.show(tabId, path)
  })
  // What was moved away or deleted by another program may come back.
  useEffect(() => {
    if (isListed) showFound()
  }, [isListed])
  useEffect(() => findAppBridge()?.onVaultReturned?.(() => showFound()), [])
  return { host, editor, shown: useStore(editor?.shown ?? noNote) }
}

/** A note opens to be written in, unless the user is busy elsewhere. */
function useFirstFocus(editor: MarkdownEditor | null, { state, path }: ShownNote, isFocused: boolean) {
  // Somebody types before the note has been read: its editor keeps these keys until then.
  const takeKeysEarly = useEffectEvent(() => {
    if (editor && isFocused) takeFirstKeys(editor.view.contentDOM)
  })
  useEffect(() => takeKeysEarly(), [editor])
  const takeFocus = useEffectEvent(() => {
    const isBusy = document.activeElement?.matches('input, textarea, [role="tree"], [role="menu"], [role="menu"] *')
    const experiment = onboardingExperiment.read()
    const isFirst = experiment?.variant === 'editor_first' && !experiment.exposed
    if (isFocused && (isFirst || !isBusy)) editor?.view.focus()
    if (experiment?.variant === 'editor_first') onboardingExperiment.exposed('editor')
  })
  useEffect(() => {
    if (state === 'loaded') takeFocus()
  }, [state, path])
}

/** What reaches the note from elsewhere in the window; with two panes only the focused one answers. */
function useCommands(editor: MarkdownEditor | null, isFocused: boolean) {
  useEffect(() => {
    if (!editor || !isFocused) return
    const stop = new AbortController()
    const { signal } = stop
    addEventListener(
      'keydown',
      (event) => {
        if (!(event.ctrlKey || event.metaKey) || event.shiftKey || event.altKey || shortcutKeyOf(event) !== 's') return
        event.preventDefault()
        void editor.handleSave()
      },
      { signal },
    )
    addEventListener(
      'yorv:extract-selection-to-new-note',
      (event) => {
        const source: unknown = (event as CustomEvent<{ source?: unknown } | null>).detail?.source
        const isKnown = source === 'shortcut' || source === 'selection_toolbar'
        void extractSelectionToNewNote(editor, isKnown ? source : 'palette')
      },
      { signal },
    )
    const removers = [
      followRequests(editor),
      exportController.onTriggerExport((format) => void exportShownNote(editor, format)),
      shellController.onWikilinkContextMenuCommand((command, path, name) => {
        if (command === 'open-new-tab' && path)
          openPlace({ path, anchor: resolveLink(name, editor.path)?.anchor ?? '' }, true)
        if (command === 'create-note' && name) void createAndOpenNote(name, editor.path)
      }),
      shellController.onEditorContextMenuCommand((command) => {
        if (command === 'extract-selection-to-new-note') void extractSelectionToNewNote(editor, 'context_menu')
      }),
    ]
    return () => {
      stop.abort()
      for (const remove of removers) remove()
    }
  }, [editor, isFocused])
}

/** The outline is that of the note in the focused pane. */
function useOutline(editor: MarkdownEditor | null, { state, text }: ShownNote, isFocused: boolean) {
  useEffect(() => {
    // The text of a long note comes a moment later.
    if (!isFocused || state !== 'loaded' || (!text && editor?.view.state.doc.length)) return
    editorPanelsStore.getState().updateOutlineHeadings(extractOutlineHeadings(text))
  }, [editor, isFocused, state, text])
}

/** Returns whether the note is a board, or has become one. */
function useBoardScreen({ state, path, text }: ShownNote): boolean {
  const isBoard = state === 'board' || (state === 'loaded' && opensAsBoard(text))
  useLayoutEffect(() => {
    if (!isBoard || !path) return
    navigationController.openKanbanBoard(path)
    // The way back from the boards must not lead here again.
    appStore.setState({ previousActiveTabId: null })
  }, [isBoard, path])
  return isBoard
}

const clearNewlyCreated = () => editorPanelsStore.getState().setNewlyCreatedNotePath(null)

function History({ tabId }: { tabId: string }) {
  const canGoBack = appStore((state) => (findTab(state, tabId)?.historyIndex ?? 0) > 0)
  const canGoForward = appStore((state) => {
    const tab = findTab(state, tabId)
    return tab !== undefined && tab.historyIndex < tab.history.length - 1
  })
  const { navigateBack, navigateForward } = appStore.getState()
  return (
    <>
      <IconButton
        icon={ArrowLeft}
        turns
        label={canGoBack ? 'Go back' : 'No previous note'}
        disabled={!canGoBack}
        onClick={navigateBack}
      />
      <IconButton
        icon={ArrowRight}
        turns
        label={canGoForward ? 'Go forward' : 'No next note'}
        disabled={!canGoForward}
        onClick={navigateForward}
      />
    </>
  )
}

function closeTabsOf(path: string) {
  const { tabs, closeTab } = appStore.getState()
  for (const tab of tabs) if (tab.path === path) closeTab(tab.id)
}

function Unreadable({ path }: { path: string }) {
  const [isDenied, setDenied] = useState(false)
  useEffect(() => {
    // The editor knows only that there is no text.
    requireAppBridge()
      .readNoteText(path, {})
      .catch((error: unknown) => setDenied(['EACCES', 'EPERM'].includes(errorCode(error) ?? '')))
  }, [path])
  return (
    <div className="middle">
      <EmptyState icon={FileX} title="This note can't be read">
        {isDenied ? "You don't have permission to read this file" : 'It may have been moved or deleted outside Yorv'}
        <Button onClick={() => closeTabsOf(path)}>Close tab</Button>
      </EmptyState>
    </div>
  )
}

const OnlyReadable = ({ isWriteProtected }: Pick<ShownNote, 'isWriteProtected'>) => (
  <div className="only-readable">
    <Callout kind="warning" title="This note can only be read here">
      {isWriteProtected
        ? 'Its file or folder is read-only, or belongs to another user.'
        : 'It is not UTF-8 text. Saved by Yorv, it would no longer open in the program that it comes from.'}
    </Callout>
  </div>
)

/** Whether a note is saved concerns only these two, so that typing draws nothing else. */
function Title(props: Omit<ComponentProps<typeof EditableTitle>, 'hasChanges' | 'isSaving' | 'isDeleted'>) {
  const hasChanges = unsavedNotes(({ paths }) => paths.has(props.path))
  const isSaving = savingNotes(({ paths }) => paths.has(props.path))
  const isDeleted = useDeletedFile(props.path)
  return <EditableTitle {...props} hasChanges={hasChanges} isSaving={isSaving} isDeleted={isDeleted} />
}

interface NoteProps {
  tabId: string
  path: string
  isFocused: boolean
  showPanels: boolean
}

function Note({ tabId, path, isFocused, showPanels }: NoteProps) {
  const { host, editor, shown } = useMarkdownEditor(tabId, path)
  const { state, text } = shown
  useFirstFocus(editor, shown, isFocused)
  useCommands(editor, isFocused)
  const { over, handlers } = useDropZone(editor)
  const [viewId, setViewId] = useState<string>()
  const zenMode = uiStore((state) => state.zenMode)
  const [showStatusBar] = useSetting('appearance.showStatusBar')
  const record = appStore((state) => findNote(state.notes, path))
  const isBookmarked = appStore((state) => state.bookmarks.includes(path))
  const isNew = editorPanelsStore((state) => state.newlyCreatedNotePath === path)
  const isSplit = appStore((state) => state.splitView.enabled)
  const isPhone = isNativeMobile()

  useEffect(() => {
    if (isFocused) void tagsController.loadAutoTagsForNote(path)
  }, [path, isFocused])

  useOutline(editor, shown, isFocused)
  const isBoard = useBoardScreen(shown)

  const parts = ({ entries }: Pick<typeof noteParts.toolbars, 'entries'>) =>
    editor && entries.map(({ id, View }) => <View key={id} editor={editor} path={path} />)
  const isHidden = isBoard || state === 'locked' || state === 'unreadable'
  const views = isHidden ? [] : noteParts.views.entries.filter((view) => view.suits({ path, text }))
  const view = views.find(({ id }) => id === viewId)
  if (viewId && !view && noteParts.views.find(viewId)?.standsAlone) setViewId(undefined)
  const titleParts = (wanted: 'before' | 'instead' | 'after') =>
    noteParts.title.entries
      .filter(({ place, suits }) => place === wanted && suits(path))
      .map(({ id, View }) => <View key={id} editor={editor} path={path} shownView={view?.id} onShowView={setViewId} />)
  return (
    <>
      {!zenMode && (
        <header className={`note-head ${isSplit && !isFocused ? 'resting' : ''}`}>
          <div>{!isPhone && <History tabId={tabId} />}</div>
          <div>
            {titleParts('before')}
            <Title
              key={path}
              path={path}
              isLoading={state === 'loading'}
              isBookmarked={isBookmarked}
              onToggleBookmark={(bookmarked) => void bookmarksController.toggle(bookmarked)}
              isNew={isNew}
              onClearNewlyCreated={clearNewlyCreated}
              editor={editor}
              titleControl={titleParts('instead')[0]}
            />
            {titleParts('after')}
          </div>
          <div>
            <NoteViewSwitch
              views={view?.standsAlone ? [] : views.filter((one) => !one.standsAlone)}
              shown={view?.id}
              onChoose={setViewId}
            />
            {record && !isPhone && <LifecycleStatusPicker selectedNote={record} />}
            {showPanels && editor && <EditorViewMenu editor={editor} path={path} />}
          </div>
        </header>
      )}
      <div className="note-area">
        <div className="note-column">
          {!zenMode && !isHidden && parts(noteParts.toolbars)}
          {state === 'loaded' && !shown.isWritable && <OnlyReadable isWriteProtected={shown.isWriteProtected} />}
          <div className="note-page">
            <div className="note-surface" ref={host} hidden={isHidden || view !== undefined} {...handlers} />
            {view && editor && <view.View editor={editor} path={path} onShowText={() => setViewId(undefined)} />}
            {over && <div className="drop-hint">{dropHints[over]}</div>}
            {state === 'loading' && !view?.standsAlone && (
              <div className="note-loading">
                <IndexingSpinner />
              </div>
            )}
            {state === 'locked' && <LockedItem path={path} />}
            {state === 'unreadable' && <Unreadable path={path} />}
            {parts(noteParts.overText)}
            {zenMode && (
              <Button kind="plain" className="leave-zen" onClick={() => uiController.toggleZenMode()}>
                Exit
              </Button>
            )}
          </div>
          {!isHidden && !view?.standsAlone && editor && <NoteFooter editor={editor} path={path} />}
        </div>
        {!zenMode && showPanels && !isHidden && editor && <SidePanels editor={editor} path={path} />}
      </div>
      {!zenMode && showStatusBar && (!isSplit || isFocused) && !isHidden && editor && (
        <NoteStatus editor={editor} path={path} text={text} />
      )}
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
