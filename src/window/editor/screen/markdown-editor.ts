import { Compartment, EditorState, StateEffect, Transaction, type ChangeSet, type Extension } from '@codemirror/state'
import { EditorView, type ViewUpdate } from '@codemirror/view'
import { createStore } from 'zustand'
import { onboardingExperiment } from '#core/telemetry/index.ts'
import { afterKeysIn, holdKeysIn } from '#core/registry/typed-ahead.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore, findTab, isUnlocked, uiStore, vaultTree } from '#core/workspace/index.ts'
import { BREAKPOINTS } from '#core/ui/index.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'
import { getDocText } from '../dialect/index.ts'
import { forceLivePreviewRefresh } from '../extensions/live-preview/index.ts'
import { noteExtensions, noteExtensionSettings } from './note-extensions.ts'
import type { NoteSession, NoteViewer } from '../session/note-session.ts'
import { joinNote, leaveNote } from '../session/sessions.ts'
import { getActiveEditorView, setActiveEditor } from './active-editor-view.ts'
import { editorTheme } from './editor-theme.ts'
import { opensAsBoard } from './opens-as-board.ts'
import { createState, keepState } from './editor-state-json.ts'
import { keepPlace } from './kept-places.ts'
import { createAndOpenNote, openLinkedNote } from './linked-notes.ts'
import { resolveLink } from './note-names.ts'

export interface ShownNote {
  /**
   * "locked": a protected note without its password. "unreadable": there is no text, and nothing can be saved. "board": it
   * has a screen of its own, and its text isn't drawn here.
   */
  state: 'none' | 'loading' | 'loaded' | 'locked' | 'unreadable' | 'board'
  /** The note whose text the editor holds, or the board. */
  path: string | null
  /** Text in another encoding can only be read. */
  isWritable: boolean
  /** Why it isn't writable: the file's permissions. */
  isWriteProtected?: boolean
  /** A moment old while the user types: for what describes the text, never for saving it. */
  text: string
}

const watchedSettings = [...noteExtensionSettings, 'editor.highlightActiveLine'] as const

const asLocked = (locked: boolean): Extension => [EditorState.readOnly.of(locked), EditorView.editable.of(!locked)]

/** For a moment: it keeps the focus, so that what is typed can be held. */
const asHeld: Extension = [asLocked(true), EditorView.contentAttributes.of({ tabindex: '0' })]

/** Until somebody reads what the text is like, it has to rest. */
const restingTime = (length: number) => (length > 100_000 ? 1000 : 250)

/** The note editor of one pane: shows the note of one tab after another, and loses nothing on the way. */
export class MarkdownEditor {
  readonly shown = createStore<ShownNote>(() => ({ state: 'none', path: null, isWritable: true, text: '' }))
  readonly view: EditorView
  tabId: string | null = null
  /** The note that the tab is to show, also when it can't be read. */
  wantedPath: string | null = null
  #session: NoteSession | null = null
  #viewer: NoteViewer | null = null
  /** An answer that comes after the next request is not wanted any more. */
  #requests = 0
  #lock = new Compartment()
  /** Ends the wait of what is typed while the file gets another name or place. */
  #unlock = () => {}
  #isBeingNamed = false
  #extensions: Extension
  #vim: Extension | null = null
  #resting: ReturnType<typeof setTimeout> | undefined
  #moving: ReturnType<typeof setTimeout> | undefined
  #narrow = matchMedia(`(max-width: ${BREAKPOINTS.md - 0.02}px)`)
  #stop = new AbortController()
  /** As the browser reports it: asking while a note opens would lay out the whole window once more. */
  #isScrolled = false

  #home: HTMLElement

  constructor(parent: HTMLElement) {
    this.#home = parent
    this.#extensions = this.#build()
    this.view = new EditorView({ parent, extensions: this.#lock.of(asHeld) })
    this.view.dom.addEventListener('focusin', () => setActiveEditor(this))
    const { signal } = this.#stop
    const { scrollDOM } = this.view
    scrollDOM.addEventListener('scroll', () => {
      this.#isScrolled = scrollDOM.scrollTop > 0
      this.#moved()
    })
    const rebuild = () => this.#reconfigure()
    this.#narrow.addEventListener('change', rebuild, { signal })
    const removers = [
      settingsStore.subscribe(({ settings }, before) => {
        if (watchedSettings.some((key) => settings[key] !== before.settings[key])) rebuild()
      }),
      uiStore.subscribe(({ previewMode, rawMode }, before) => {
        if (previewMode !== before.previewMode || rawMode !== before.rawMode) rebuild()
      }),
      // Links to notes that appeared or vanished look different.
      vaultTree.subscribe(() => this.#refresh()),
      // So do pictures of protected folders.
      appStore.subscribe(
        ({ unlockedProtectedRoots }, before) =>
          unlockedProtectedRoots !== before.unlockedProtectedRoots && this.#refresh(),
      ),
    ]
    signal.addEventListener('abort', () => removers.forEach((remove) => remove()))
  }

  #refresh() {
    if (this.#session) this.view.dispatch({ effects: forceLivePreviewRefresh.of(null) })
  }

  destroy() {
    // The note still has to get what was typed for it.
    afterKeysIn(this.view.contentDOM, () => this.#end())
  }

  #end() {
    this.#requests++
    this.#leave()
    this.#stop.abort()
    if (getActiveEditorView() === this.view) setActiveEditor(null)
    this.view.destroy()
  }

  /** Moves the text into another part of the page, or back to its own. */
  placeIn(parent = this.#home) {
    parent.append(this.view.dom)
    this.view.requestMeasure()
  }

  /** Shows the note of a tab; what was typed before is on its way to the disk by then. */
  show(tabId: string | null, path: string | null): void {
    const mayRead = path !== null && isUnlocked(path)
    if (mayRead && tabId === this.tabId && this.#session?.path === path && !this.isReading) {
      // A renamed note stays as it is.
      this.wantedPath = path
      return this.shown.setState({ path })
    }
    // The note before gets what was typed for it first.
    const waits = afterKeysIn(this.view.contentDOM, () => {
      // What is typed from now on counts once this one is there.
      holdKeysIn(this.view.contentDOM, this.#open(tabId, path))
    })
    if (waits) this.shown.setState({ state: 'loading', path: null })
  }

  async #open(tabId: string | null, path: string | null): Promise<void> {
    const request = ++this.#requests
    this.#leave()
    this.tabId = tabId
    this.wantedPath = path
    if (tabId === null || path === null || !isUnlocked(path))
      return this.#showNothing(path === null ? 'none' : 'locked')
    const wasEmpty = this.shown.getState().state !== 'loaded'
    this.shown.setState({ state: 'loading', path: null })
    const viewer: NoteViewer = {
      // Until the text is on show it is the session that takes changes in.
      follow: (changes) => this.#viewer === viewer && this.#take(changes),
      lock: (isLocked) => {
        // The window may be closing. After the last save the browser has no time left to store anything.
        if (isLocked && this.#viewer === viewer) this.#keepPlace()
        this.#hold()
      },
    }
    // What is typed before the next note is there counts once it is.
    const hold = () => request === this.#requests && this.#setLocked(true, asHeld)
    const waits = setTimeout(hold, wasEmpty ? 0 : 100)
    const session = await joinNote(path, viewer)
    clearTimeout(waits)
    if (request !== this.#requests) {
      if (session) leaveNote(session, viewer)
      return
    }
    onboardingExperiment.noteLoadResult(session !== null)
    if (!session) return this.#showNothing('unreadable')
    if (opensAsBoard(session.text)) {
      leaveNote(session, viewer)
      return this.#showNothing('board', path)
    }
    this.#session = session
    this.#viewer = viewer
    const { state, scrollTo } = createState(tabId, path, session.text, this.#extensions)
    const hadFocus = document.activeElement === this.view.contentDOM
    this.view.setState(state)
    this.#hold()
    if (hadFocus) this.view.focus()
    if (scrollTo) this.view.dispatch({ effects: scrollTo })
    else this.#scrollToTop()
    // Counting the words of a book can wait until it is shown.
    const isShort = restingTime(session.text.length) < 1000
    const { isWritable, isWriteProtected } = session
    this.shown.setState({ state: 'loaded', path, isWritable, isWriteProtected, text: isShort ? session.text : '' })
    if (!isShort) this.#describe(false)
  }

  #scrollToTop() {
    if (!this.#isScrolled) return
    const { scrollDOM } = this.view
    scrollDOM.scrollTop = 0
    // With the focus the view goes back to where it last heard of scrolling, and the browser reports it too late.
    scrollDOM.dispatchEvent(new Event('scroll'))
  }

  #showNothing(state: 'none' | 'locked' | 'unreadable' | 'board', path: string | null = null) {
    this.view.setState(EditorState.create({ extensions: this.#lock.of(asLocked(true)) }))
    this.shown.setState({ state, path, text: '' })
  }

  #leave() {
    const [session, viewer] = [this.#session, this.#viewer]
    if (!session || !viewer) return
    this.#unlock()
    clearTimeout(this.#resting)
    const { tabId } = this
    const isOpen = tabId !== null && findTab(appStore.getState(), tabId) !== undefined
    if (isOpen && !isLockedFilePath(session.path)) keepState(tabId, this.view, session.path, this.#isScrolled)
    if (isOpen) this.#keepPlace()
    this.#session = this.#viewer = null
    leaveNote(session, viewer)
  }

  /** A kill leaves no time for it, so it is kept whenever the user has come to rest. */
  #moved() {
    clearTimeout(this.#moving)
    this.#moving = setTimeout(() => this.#keepPlace(), 1000)
  }

  #keepPlace() {
    clearTimeout(this.#moving)
    if (this.#session && this.tabId !== null) keepPlace(this.tabId, this.#session.path, this.view, this.#isScrolled)
  }

  get isReading(): boolean {
    return this.shown.getState().state === 'loading'
  }

  async untilRead(): Promise<void> {
    if (!this.isReading) return
    await new Promise<void>((resolve) => {
      const stop = this.shown.subscribe(() => {
        if (this.isReading) return
        stop()
        resolve()
      })
    })
  }

  get path(): string | null {
    return this.#session?.path ?? null
  }

  /** The newest text. */
  get text(): string {
    return getDocText(this.view.state.doc)
  }

  /** Saves now; false when there is nothing to save to, or it failed. */
  async handleSave(): Promise<boolean> {
    return (await this.#session?.save('manual')) ?? false
  }

  /** What another editor or the disk has changed already. */
  #take(changes: ChangeSet) {
    const { selection } = this.view.state
    this.view.dispatch({
      changes,
      // Whoever writes at the very start goes on below lines that come in front.
      selection: selection.main.head === 0 ? selection.map(changes, 1) : undefined,
      annotations: [Transaction.remote.of(true), Transaction.addToHistory.of(false)],
    })
  }

  get #isLocked(): boolean {
    return this.#isHeld || this.#session?.isWritable === false
  }

  get #isHeld(): boolean {
    return !this.#isBeingNamed && this.#session?.locked === true
  }

  /**
   * Whoever names a note writes on at once, and a lock would end the word that an input method composes. The session saves
   * it once the file has its name.
   */
  async writeDuring<Result>(rename: () => Promise<Result>): Promise<Result> {
    this.#isBeingNamed = true
    try {
      return await rename()
    } finally {
      this.#isBeingNamed = false
      this.#hold()
    }
  }

  #setLocked(locked: boolean, extension = asLocked(locked)) {
    const hadFocus = document.activeElement === this.view.contentDOM
    this.view.dispatch({ effects: this.#lock.reconfigure(extension) })
    // The browser takes the focus from what becomes editable or ceases to be.
    if (hadFocus) this.view.focus()
  }

  #hold() {
    if (!this.#session) return
    this.#unlock()
    const isHeld = this.#isHeld
    const { isWritable, isWriteProtected } = this.#session
    if (isHeld && isWritable) holdKeysIn(this.view.contentDOM, new Promise<void>((resolve) => (this.#unlock = resolve)))
    this.shown.setState({ isWritable, isWriteProtected })
    if (isHeld || !isWritable) this.#setLocked(true, isWritable ? asHeld : undefined)
    else if (this.view.state.readOnly) this.#setLocked(false)
  }

  /** Brings back an older version, as an edit of the user. */
  replaceEditorContent(text: string) {
    const { length } = this.view.state.doc
    this.view.dispatch({
      changes: { from: 0, to: length, insert: text },
      selection: { anchor: 0 },
      scrollIntoView: true,
    })
  }

  /** Counts from 1. */
  scrollToLine(line: number, purpose = 'line') {
    const { doc } = this.view.state
    if (line < 1 || line > doc.lines) return console.error(`[Editor] Error scrolling to ${purpose}:`, line)
    this.view.dispatch({
      selection: { anchor: doc.line(line).from },
      effects: EditorView.scrollIntoView(doc.line(line).from, { y: 'center' }),
    })
    this.view.focus()
  }

  #build(): Extension {
    const { getSetting } = settingsStore.getState()
    const { previewMode, rawMode } = uiStore.getState()
    if (getSetting('editor.vimMode') && !this.#vim) void this.#loadVim()
    return [
      noteExtensions({
        get: (key) => settingsStore.getState().getSetting(key),
        previewMode,
        rawMode,
        isNarrow: this.#narrow.matches,
        vim: this.#vim ?? [],
        lock: this.#lock.of(this.#isLocked && this.#session?.isWritable ? asHeld : asLocked(this.#isLocked)),
        getNotePath: () => this.path,
        getSession: () => this.#session,
        scrollToLine: (line) => this.scrollToLine(line, 'heading'),
        resolveLink: (target, notePath) => resolveLink(target, notePath ?? this.path),
        links: {
          open: (place, newTab) => void openLinkedNote(this.#session, place, newTab),
          create: (title) => void createAndOpenNote(title, this.path),
        },
      }),
      editorTheme(),
      EditorView.updateListener.of((update) => {
        if (update.docChanged) this.#changed(update)
        if (update.docChanged || update.selectionSet) this.#moved()
      }),
    ]
  }

  async #loadVim() {
    const { vimLayer } = await import('./vim-layer.ts')
    this.#vim = vimLayer(this.view, () => void this.handleSave())
    this.#reconfigure()
  }

  #reconfigure() {
    this.#extensions = this.#build()
    if (this.#session) this.view.dispatch({ effects: StateEffect.reconfigure.of(this.#extensions) })
  }

  #changed({ state: { doc }, changes, transactions }: ViewUpdate) {
    const [session, viewer] = [this.#session, this.#viewer]
    if (!session || !viewer) return
    const isTyped = transactions.some((one) => one.docChanged && !one.annotation(Transaction.remote))
    if (isTyped) session.edited(doc, changes, viewer)
    this.#describe(isTyped)
  }

  /** Reports what the text is like once it rests. */
  #describe(isTyped: boolean) {
    clearTimeout(this.#resting)
    this.#resting = setTimeout(() => {
      const { text, path } = this
      this.shown.setState({ text })
      if (isTyped && path) onboardingExperiment.edited(path, text)
    }, restingTime(this.view.state.doc.length))
  }

  /** Saves as a part of something larger, which reports the failure. */
  async saveStep(): Promise<boolean> {
    return (await this.#session?.save('step')) ?? false
  }
}
