import type { DesktopWindow, Remove, WindowEvents, WindowOptions } from '../types.ts'
import type { Frame } from './frame.ts'
import type { Page } from './page.ts'

type Listener = (...args: never[]) => void

/** What the opener of windows knows about one, besides its public side. */
export interface OpenWindow {
  readonly window: DesktopWindow
  readonly frame: Frame
  readonly options: WindowOptions
  emit<Name extends keyof WindowEvents>(name: Name, ...args: WindowEvents[Name]): void
  /** Passes events to their listeners from now on, beginning with those that came before. */
  claim(): void
  setPage(page: Page): void
  page(): Page | null
  /** The close listeners may keep the window. */
  askClose(): void
  gone(): void
  /** Calls the listener before the program's own listeners. */
  whenClosed(listener: () => void): void
}

export interface Parts {
  id: string
  options: WindowOptions
  createFrame(emit: OpenWindow['emit']): Frame
  /** Closes the page without asking it. */
  closePage(page: Page | null): void
  dragOut(paths: string[]): Promise<boolean>
}

const checkEvery = 10_000
const answerWithin = 5000
/** What hangs a page at its start does so by then, and nobody waits long before ending the program. */
const firstCheckAfter = 2000

export function createDesktopWindow({ id, options, createFrame, closePage, dragOut }: Parts): OpenWindow {
  const listeners = new Map<string, Set<Listener>>()
  let page: Page | null = null
  let pageCame = (_: Page) => {}
  const firstPage = new Promise<Page>((resolve) => (pageCame = resolve))
  let destroyed = false
  let unresponsive = false
  const closers: (() => void)[] = []
  let early: (() => void)[] | null = []

  const emit: OpenWindow['emit'] = (name, ...args) => {
    if (early) return void early.push(() => emit(name, ...args))
    if (name === 'finished-loading') setTimeout(() => void checkAnswer(), firstCheckAfter).unref()
    for (const listener of listeners.get(name) ?? []) (listener as (...values: unknown[]) => void)(...args)
  }
  const frame = createFrame(emit)

  const checkAnswer = async () => {
    if (!page || !frame.state.shown || page.crashed || unresponsive) return
    const slow = setTimeout(() => {
      unresponsive = true
      emit('unresponsive')
    }, answerWithin)
    const answered = await page.evaluate('0').then(
      () => true,
      () => false,
    )
    clearTimeout(slow)
    const hung = unresponsive
    unresponsive = false
    // A page that was closed or replaced while it hung has never answered.
    if (hung && answered) emit('responsive')
  }
  const checkAnswers = setInterval(() => void checkAnswer(), checkEvery)
  checkAnswers.unref()

  const gone = () => {
    if (destroyed) return
    destroyed = true
    clearInterval(checkAnswers)
    frame.forget()
    for (const listener of closers) listener()
    emit('closed')
  }
  const destroy = () => {
    if (destroyed) return
    closePage(page)
    gone()
  }
  const askClose = () => {
    if (destroyed) return
    let kept = false
    emit('close', () => {
      kept = true
    })
    if (!kept) destroy()
  }
  const live =
    <Args extends unknown[]>(act: (...args: Args) => void) =>
    (...args: Args) => {
      if (!destroyed) act(...args)
    }
  const { state } = frame

  const window: DesktopWindow = {
    id,
    on(name, listener): Remove {
      const own = listeners.get(name) ?? new Set<Listener>()
      listeners.set(name, own)
      own.add(listener as Listener)
      return () => own.delete(listener as Listener)
    },
    show: live(frame.show),
    hide: live(frame.hide),
    focus: live(frame.focus),
    minimize: live(frame.minimize),
    maximize: live(frame.maximize),
    restore: live(frame.restore),
    setFullScreen: live(frame.setFullScreen),
    // Only one window comes to the front at a time here, so none has to be held back.
    setFocusable() {},
    setBounds: live(frame.setBounds),
    getBounds: () => ({ ...state.bounds }),
    isVisible: () => !destroyed && state.shown && !state.minimized,
    isFocused: () => !destroyed && state.focused,
    isMinimized: () => state.minimized,
    isMaximized: () => state.maximized,
    isFullScreen: () => state.fullScreen,
    isDestroyed: () => destroyed,
    isCrashed: () => page?.crashed ?? false,
    isLoading: () => page?.loading ?? true,
    reload: () => page?.reload(),
    close: askClose,
    destroy,
    startMove: live(frame.startMove),
    startResize: live(frame.startResize),
    dragOut,
    pathsOf: async (variable) => (page ? page.pathsOf(variable) : []),
    editCommand: (command) =>
      void page?.session
        .send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: '', commands: [command] })
        .catch(() => {}),
    evaluate: async (script) => (page ?? (await firstPage)).evaluate(script),
  }

  return {
    window,
    frame,
    options,
    emit,
    claim() {
      const waiting = early
      early = null
      for (const event of waiting ?? []) event()
    },
    setPage(opened) {
      page = opened
      // Closed while it was being opened.
      if (destroyed) closePage(page)
      pageCame(opened)
    },
    page: () => page,
    askClose,
    gone,
    whenClosed: (listener) => void closers.push(listener),
  }
}
