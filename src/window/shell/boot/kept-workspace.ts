import { localTextStorage, parseWorkspaceSession, workspaceSessionWriter } from '#core/controllers/index.ts'
import { appStore, uiStore } from '#core/stores/index.ts'
import { useShell } from '../shell-store.ts'

/** Under this key first-look.js finds the width of the sidebar, too. */
const KEY = 'yorv.workspace'

interface Kept {
  vault: string | null
  session: string
  expanded: string[]
  sidebarOpen: boolean
  sidebarWidth: number
}

/** The window opens as it was left, before the main process has said what is stored. */
export function showKeptWorkspace(): void {
  try {
    const kept = JSON.parse(localTextStorage.get(KEY) ?? '{}') as Partial<Kept>
    if (kept.vault) appStore.setState({ vaultPath: kept.vault, onboardingComplete: true, ...parseWorkspaceSession(kept.session ?? null) })
    uiStore.getState().setSidebarCollapsed(kept.sidebarOpen === false)
    uiStore.getState().setSidebarWidth(kept.sidebarWidth ?? 300)
    useShell.setState({ expanded: new Set(kept.expanded) })
  } catch {
    // What is stored comes in a moment.
  }
}

export function keepWorkspace(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const write = () => {
    const { sidebarCollapsed, sidebarWidth } = uiStore.getState()
    const kept: Kept = {
      vault: appStore.getState().vaultPath,
      session: workspaceSessionWriter.serialize(appStore.getState()),
      expanded: [...useShell.getState().expanded],
      sidebarOpen: !sidebarCollapsed,
      sidebarWidth,
    }
    localTextStorage.set(KEY, JSON.stringify(kept))
  }
  const soon = () => {
    clearTimeout(timer)
    timer = setTimeout(write, 300)
  }
  appStore.subscribe((state, before) => {
    if (state.tabs !== before.tabs || state.activeTabId !== before.activeTabId || state.vaultPath !== before.vaultPath) soon()
  })
  uiStore.subscribe(soon)
  useShell.subscribe(soon)
  addEventListener('pagehide', write)
}
