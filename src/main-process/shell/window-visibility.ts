import type { DesktopWindow } from '#desktop'

export type WindowKind = 'main' | 'quick-capture' | 'task-capture' | 'jot'

/** What crash reports learn of the windows. */
export interface WindowReports {
  setCrashWindowState(kind: WindowKind, action: string): void
  reportDesktopError(code: string, kind: WindowKind): void
}

interface Reveal {
  kind: WindowKind
  action: string
  onShown?: () => void
}

interface WindowVisibilityState {
  ready: boolean
  recovering: boolean
  failed: boolean
  pending: Reveal | null
  timeout: NodeJS.Timeout | null
}

const NOT_READY_AFTER = 10_000
const ABORTED_LOAD = -3

/** Shows a window only once its page is ready, and reloads a page that crashed or failed before it is shown again. */
export function createWindowVisibility({ setCrashWindowState, reportDesktopError }: WindowReports) {
  const states = new WeakMap<DesktopWindow, WindowVisibilityState>()

  function clearPending(state: WindowVisibilityState) {
    state.pending = null
    if (state.timeout) clearTimeout(state.timeout)
    state.timeout = null
  }

  function registerWindowVisibility(window: DesktopWindow, kind: WindowKind) {
    if (states.has(window)) return
    const state: WindowVisibilityState = {
      ready: false,
      recovering: false,
      failed: false,
      pending: null,
      timeout: null,
    }
    states.set(window, state)

    const ready = () => {
      Object.assign(state, { ready: true, recovering: false, failed: false })
      if (state.pending) reveal(window, state.pending)
    }
    window.on('ready-to-show', ready)
    window.on('finished-loading', ready)
    window.on('stopped-loading', ready)
    window.on('started-loading', () => {
      state.ready = false
    })
    window.on('page-gone', (reason) => {
      Object.assign(state, { ready: false, recovering: false })
      clearPending(state)
      if (reason === 'clean-exit' || reason === 'killed') return
      setCrashWindowState(kind, 'renderer-gone')
      reportDesktopError('desktop_renderer_gone', kind)
    })
    window.on('load-failed', ({ code, mainFrame }) => {
      if (!mainFrame || code === ABORTED_LOAD) return
      Object.assign(state, { ready: false, recovering: false, failed: true })
      clearPending(state)
      setCrashWindowState(kind, 'load-failed')
      reportDesktopError('desktop_window_load_failed', kind)
    })
    for (const end of ['hide', 'close', 'closed'] as const) window.on(end, () => clearPending(state))
  }

  function reveal(window: DesktopWindow, request: Reveal): boolean {
    if (window.isDestroyed()) return false
    const state = states.get(window)
    if (!state) throw new Error('Window visibility must be registered before loading')

    if (window.isCrashed() || state.failed) {
      state.ready = false
      state.pending = request
      if (!state.recovering) {
        state.recovering = true
        setImmediate(() => {
          if (state.pending && !window.isDestroyed()) window.reload()
          else state.recovering = false
        })
      }
      return false
    }

    if (!state.ready || window.isLoading()) {
      state.pending = request
      state.timeout ??= setTimeout(() => {
        state.timeout = null
        if (state.pending && !window.isDestroyed()) reportDesktopError('desktop_window_not_ready', request.kind)
      }, NOT_READY_AFTER)
      return false
    }

    clearPending(state)
    setCrashWindowState(request.kind, request.action)
    setCrashWindowState(request.kind, 'show')
    if (window.isMinimized()) window.restore()
    window.show()
    window.focus()
    setCrashWindowState(request.kind, 'visible')
    request.onShown?.()
    return true
  }

  return {
    registerWindowVisibility,
    /** True when the window was shown now; false when it is gone or will be shown once its page is ready. */
    revealWindow: (window: DesktopWindow, kind: WindowKind, action: string, onShown?: () => void) =>
      reveal(window, { kind, action, onShown }),
  }
}
