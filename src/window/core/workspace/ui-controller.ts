import { withoutSystemCall } from '#shared/files/index.ts'
import { trackEvent, type EventProperties, type TrackEvent } from '../telemetry/track-event.ts'
import { uiStore, type Toast, type ToastAction, type UiStore } from './ui-store.ts'
import { persistPreference } from '../runtime/preferences.ts'
import { onUnopenedAddress, shellController } from '../platform/shell-controller.ts'
import { localTextStorage, type TextStorage } from '../platform/text-storage.ts'

interface Store {
  getState(): UiStore
}

type Persist = (key: string, value: string) => unknown
type SetFullScreen = (on: boolean) => unknown

export interface UiControllerOptions {
  store?: Store
  persistPreference?: Persist
  track?: TrackEvent
  setFullScreen?: SetFullScreen
  uiPreferenceStorage?: TextStorage
}

export interface FabPosition {
  right: number
  bottom: number
}

const TOAST_MS = 3000
/** In milliseconds. A message with a button stays longer, since the user needs time to read it. */
const TOAST_WITH_ACTION_MS = 8000

const DEV_MODE = 'yorv-dev-mode'
const SKIP_DELETE_CONFIRMATION = 'yorv-skip-delete-confirm'
const DIARY_TIP_DISMISSED = 'yorv-diary-tip-dismissed'
const FAB_POSITION = 'yorv.fab.position'

/** The layout is changed at once; writing it down may take its time, or fail. */
async function inBackground(work: () => unknown) {
  try {
    await work()
  } catch (error) {
    console.warn('[uiController] layout was not kept:', error)
  }
}

const uiLayoutOperations = {
  setSidebarCollapsed(store: Store, persist: Persist, collapsed: boolean): boolean {
    const { isNarrow, setDrawer, setSidebarCollapsed } = store.getState()
    if (isNarrow) {
      setDrawer(collapsed ? null : 'sidebar')
      return collapsed
    }
    setSidebarCollapsed(collapsed)
    void inBackground(() => persist('sidebarCollapsed', String(collapsed)))
    return collapsed
  },
  toggleSidebar(store: Store, persist: Persist): boolean {
    const { isNarrow, drawer, sidebarCollapsed } = store.getState()
    const isShown = isNarrow ? drawer === 'sidebar' : !sidebarCollapsed
    return uiLayoutOperations.setSidebarCollapsed(store, persist, isShown)
  },
  setFileTreeHeight(store: Store, persist: Persist, height: number): number {
    store.getState().setFileTreeHeight(height)
    const { fileTreeHeight } = store.getState()
    void inBackground(() => persist('fileTreeHeight', String(fileTreeHeight)))
    return fileTreeHeight
  },
  setZenMode(store: Store, setFullScreen: SetFullScreen, on: boolean): boolean {
    store.getState().setZenMode(on)
    void inBackground(() => setFullScreen(on))
    return on
  },
  toggleZenMode: (store: Store, setFullScreen: SetFullScreen): boolean =>
    uiLayoutOperations.setZenMode(store, setFullScreen, !store.getState().zenMode),
  /**
   * Stores whether raw editing is on, since screen readers read every line of it and their users need it after each
   * start.
   */
  keepRawMode(store: Store, persist: Persist): void {
    void inBackground(() => persist('rawMode', String(store.getState().rawMode)))
  },
  togglePreviewMode(store: Store, persist: Persist): boolean {
    store.getState().setPreviewMode(!store.getState().previewMode)
    uiLayoutOperations.keepRawMode(store, persist)
    return store.getState().previewMode
  },
  toggleRawMode(store: Store, persist: Persist): boolean {
    store.getState().setRawMode(!store.getState().rawMode)
    uiLayoutOperations.keepRawMode(store, persist)
    return store.getState().rawMode
  },
}

function createToastTimer(store: Store) {
  let timer: ReturnType<typeof setTimeout> | undefined
  return function show(text: string, type: Toast['type'], duration: number, action?: ToastAction) {
    const message = type === 'error' ? withoutSystemCall(text) : text
    clearTimeout(timer)
    store.getState().showToast(message, type, action)
    const delay = action && duration === TOAST_MS ? TOAST_WITH_ACTION_MS : duration
    timer = setTimeout(() => store.getState().clearToast(message), delay)
  }
}

const isPosition = (value: unknown): value is FabPosition => {
  const { right, bottom } = (value ?? {}) as Partial<FabPosition>
  return typeof right === 'number' && typeof bottom === 'number'
}

export function createUiController(options: UiControllerOptions = {}) {
  const { store = uiStore, persistPreference: persist = persistPreference, track = trackEvent } = options
  const { setFullScreen = shellController.setFullScreen, uiPreferenceStorage: storage = localTextStorage } = options
  const showToast = createToastTimer(store)

  return {
    showToast: (message: string, type: Toast['type'], action?: ToastAction) =>
      showToast(message, type, TOAST_MS, action),
    requestSettings: (category: string) => store.getState().requestSettings(category),

    toggleSidebar: () => void uiLayoutOperations.toggleSidebar(store, persist),
    setSidebarCollapsed: (collapsed: boolean) => void uiLayoutOperations.setSidebarCollapsed(store, persist, collapsed),
    setFileTreeHeight: (height: number) => void uiLayoutOperations.setFileTreeHeight(store, persist, height),
    toggleZenMode: () =>
      void track('zen_mode_toggled', { enabled: uiLayoutOperations.toggleZenMode(store, setFullScreen) }),
    setZenMode: (on: boolean) => void uiLayoutOperations.setZenMode(store, setFullScreen, on),
    togglePreviewMode: () =>
      void track('preview_mode_toggled', { enabled: uiLayoutOperations.togglePreviewMode(store, persist) }),
    toggleRawMode: () => void track('raw_mode_toggled', { enabled: uiLayoutOperations.toggleRawMode(store, persist) }),

    gsdModeActivated: () => void track('gsd_mode_activated'),
    floatingMenuToggled: (opened: boolean) => void track('floating_menu_toggled', { opened }),
    floatingMenuAction: (action: string, extra?: EventProperties) =>
      void track('floating_menu_action', { action, ...extra }),
    rightBarTabSelected: (tab: string) => void track('right_bar_tab_selected', { tab }),
    rightBarSlotChanged: (view: string) => void track('right_bar_slot_changed', { view }),
    themeChanged: (theme: string) => void track('theme_changed', { theme }),

    isDevMode: () => storage.get(DEV_MODE) === 'true',
    setDevMode: (on: boolean) => void storage.set(DEV_MODE, String(on)),
    shouldSkipDeleteConfirmation: () => storage.get(SKIP_DELETE_CONFIRMATION) === 'true',
    setSkipDeleteConfirmation: (skip: boolean) => void storage.set(SKIP_DELETE_CONFIRMATION, String(skip)),
    isDiaryTipDismissed: (stamp: string | number) => storage.get(DIARY_TIP_DISMISSED) === String(stamp),
    dismissDiaryTip: (stamp: string | number) => void storage.set(DIARY_TIP_DISMISSED, String(stamp)),
    loadMobileFabPosition(fallback: FabPosition): FabPosition {
      try {
        const stored: unknown = JSON.parse(storage.get(FAB_POSITION) ?? 'null')
        return isPosition(stored) ? stored : fallback
      } catch {
        return fallback
      }
    },
    saveMobileFabPosition: (position: FabPosition) => void storage.set(FAB_POSITION, JSON.stringify(position)),
  }
}

export const uiController = createUiController()

onUnopenedAddress((url) => uiController.showToast(`Could not open "${url}"`, 'error'))
