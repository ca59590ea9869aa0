import type { DesktopWindow, Rect, Remove, WindowEvents, WindowOptions } from '../types.ts'

type Listener = (...args: never[]) => void

/** A window without a screen, and the hands of its user. */
export interface FakeWindow extends DesktopWindow {
  readonly options: WindowOptions
  /** What the program asked of it, in order: name and arguments. */
  readonly log: unknown[][]
  /** What the page answers to scripts. */
  page(script: string): unknown
  /** The page has loaded and could be shown. */
  finishLoad(): void
  failLoad(failure?: Partial<WindowEvents['load-failed'][0]>): void
  crash(reason?: string): void
  userCloses(): void
  userFocuses(): void
  /** The user turns to another program. */
  userBlurs(): void
  emit<Name extends keyof WindowEvents>(name: Name, ...args: WindowEvents[Name]): void
}

export interface FakeWindowPlace {
  id: string
  /** Called before a window gets the focus, so that the previous one loses it. */
  takeFocus(window: FakeWindow): void
  closed(window: FakeWindow): void
}

export function createFakeWindow(options: WindowOptions, place: FakeWindowPlace): FakeWindow {
  const listeners = new Map<string, Set<Listener>>()
  const log: unknown[][] = []
  let bounds: Rect = { x: 0, y: 0, width: options.width, height: options.height }
  const state = {
    visible: !options.hidden,
    focused: false,
    minimized: false,
    maximized: false,
    fullScreen: false,
    loading: true,
    crashed: false,
    destroyed: false,
  }

  const emit: FakeWindow['emit'] = (name, ...args) => {
    for (const listener of Array.from(listeners.get(name) ?? [])) (listener as (...values: unknown[]) => void)(...args)
  }
  /** Logged, and without effect once the window is gone. */
  const act =
    <Args extends unknown[]>(name: string, run: (...args: Args) => void = () => {}) =>
    (...args: Args) => {
      log.push([name, ...args])
      if (!state.destroyed) run(...args)
    }
  const blur = () => {
    if (!state.focused) return
    state.focused = false
    emit('blur')
  }
  const focus = () => {
    if (state.focused || !state.visible || state.destroyed) return
    place.takeFocus(window)
    state.focused = true
    emit('focus')
  }
  const destroy = () => {
    if (state.destroyed) return
    state.destroyed = true
    state.focused = false
    place.closed(window)
    emit('closed')
  }
  const close = () => {
    if (state.destroyed) return
    let kept = false
    emit('close', () => {
      kept = true
    })
    if (!kept) destroy()
  }
  const load = () => {
    state.loading = true
    state.crashed = false
    emit('started-loading', options.path)
  }

  const window: FakeWindow = {
    id: place.id,
    options,
    log,
    on(name, listener): Remove {
      const own = listeners.get(name) ?? new Set<Listener>()
      listeners.set(name, own)
      own.add(listener as Listener)
      return () => own.delete(listener as Listener)
    },
    emit,
    show: act('show', () => {
      state.minimized = false
      if (!state.visible) {
        state.visible = true
        emit('show')
      }
      focus()
    }),
    hide: act('hide', () => {
      if (!state.visible) return
      state.visible = false
      blur()
      emit('hide')
    }),
    focus: act('focus', focus),
    minimize: act('minimize', () => {
      state.minimized = true
      blur()
    }),
    maximize: act('maximize', () => void (state.maximized = true)),
    restore: act('restore', () => {
      if (state.minimized) state.minimized = false
      else state.maximized = false
    }),
    setFullScreen: act('setFullScreen', (on: boolean) => {
      if (state.fullScreen === on) return
      state.fullScreen = on
      emit('fullscreen', on)
    }),
    setFocusable: act('setFocusable', (_on: boolean) => {}),
    setBounds: act('setBounds', (changed: Partial<Rect>) => void (bounds = { ...bounds, ...changed })),
    getBounds: () => ({ ...bounds }),
    isVisible: () => !state.destroyed && state.visible && !state.minimized,
    isFocused: () => state.focused,
    isMinimized: () => state.minimized,
    isMaximized: () => state.maximized,
    isFullScreen: () => state.fullScreen,
    isDestroyed: () => state.destroyed,
    isCrashed: () => state.crashed,
    isLoading: () => state.loading,
    reload: act('reload', load),
    close: act('close', close),
    destroy: act('destroy', destroy),
    startMove: act('startMove'),
    startResize: act('startResize', (_edge: string) => {}),
    async dragOut(paths) {
      log.push(['dragOut', paths])
      return !state.destroyed
    },
    async pathsOf(pageVariable) {
      return (window.page(pageVariable) ?? []) as string[]
    },
    editCommand: (command) => void log.push(['editCommand', command]),
    async evaluate(script) {
      log.push(['evaluate', script])
      return window.page(script)
    },

    page: () => undefined,
    finishLoad() {
      state.loading = false
      emit('finished-loading', options.path)
      emit('stopped-loading')
      emit('ready-to-show')
    },
    failLoad(failure) {
      state.loading = false
      emit('load-failed', { code: -6, text: 'ERR_FILE_NOT_FOUND', url: options.path, mainFrame: true, ...failure })
      emit('stopped-loading')
    },
    crash(reason = 'crashed') {
      state.crashed = true
      state.loading = false
      emit('page-gone', reason)
    },
    userCloses: close,
    userFocuses: focus,
    userBlurs: blur,
  }
  return window
}
