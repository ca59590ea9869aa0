import { localTextStorage } from '#core/platform/index.ts'
import {
  appStore,
  areTabsWaiting,
  parseWorkspaceSession,
  uiStore,
  vaultTree,
  workspaceSessionWriter,
} from '#core/workspace/index.ts'
import { FileIndex, type VaultFile } from '#core/note-files/file-index.ts'

/** Under this key first-look.js finds the width of the sidebar, too. */
const KEY = 'yorv.workspace'

interface Kept {
  vault: string | null
  session: string
  /** The first lines of the tree, with the number of all files. */
  tree: { files: VaultFile[]; count: number } | null
  sidebarOpen: boolean
  sidebarWidth: number
  treeHeight: number
  rawMode: boolean
}

/** More lines than any window shows at once. */
const KEPT_LINES = 200

/** The tree of the last time, until the vault has been read. */
class KeptFileIndex extends FileIndex {
  readonly #count: number
  constructor(root: string, { files, count }: NonNullable<Kept['tree']>) {
    super(root)
    for (const file of files) this.add(file, true)
    this.#count = count
  }
  override get fileCount() {
    return this.#count
  }
}

/** Returns the first lines of the tree, with its top folders open. */
function firstLines(index: FileIndex): VaultFile[] {
  const files: VaultFile[] = []
  const walk = (folder: string) => {
    for (const file of index.childrenOf(folder)) {
      if (files.length >= KEPT_LINES) return
      files.push(file)
      if (file.isDirectory && folder === index.root) walk(file.path)
    }
  }
  walk(index.root)
  return files
}

/** The window opens as it was left, before the main process has said what is stored. */
export function showKeptWorkspace(): void {
  try {
    const kept = JSON.parse(localTextStorage.get(KEY) ?? '{}') as Partial<Kept>
    if (kept.vault)
      appStore.setState({
        vaultPath: kept.vault,
        onboardingComplete: true,
        ...parseWorkspaceSession(kept.session ?? null),
      })
    if (kept.vault && kept.tree) vaultTree.setState({ index: new KeptFileIndex(kept.vault, kept.tree), version: 1 })
    uiStore.getState().setSidebarCollapsed(!kept.sidebarOpen)
    uiStore.getState().setSidebarWidth(kept.sidebarWidth ?? 300)
    if (kept.rawMode) uiStore.getState().setRawMode(true)
    if (kept.treeHeight) uiStore.getState().setFileTreeHeight(kept.treeHeight)
  } catch {
    // What is stored comes in a moment.
  }
}

export function keepWorkspace(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const write = () => {
    const { sidebarCollapsed, sidebarWidth, fileTreeHeight, rawMode } = uiStore.getState()
    const { index } = vaultTree.getState()
    const { vaultPath, onboardingComplete } = appStore.getState()
    const kept: Kept = {
      vault: onboardingComplete ? vaultPath : null,
      session: workspaceSessionWriter.serialize(appStore.getState()),
      tree: index?.fileCount ? { files: firstLines(index), count: index.fileCount } : null,
      sidebarOpen: !sidebarCollapsed,
      sidebarWidth,
      treeHeight: fileTreeHeight,
      rawMode,
    }
    localTextStorage.set(KEY, JSON.stringify(kept))
  }
  const soon = () => {
    clearTimeout(timer)
    timer = setTimeout(write, 300)
  }
  appStore.subscribe((state, before) => {
    if (state.tabs !== before.tabs || state.activeTabId !== before.activeTabId || state.vaultPath !== before.vaultPath)
      soon()
  })
  uiStore.subscribe(soon)
  vaultTree.subscribe(soon)
  addEventListener('pagehide', write)
  // What is kept would open the tab that made the window hang.
  if (areTabsWaiting) write()
}
