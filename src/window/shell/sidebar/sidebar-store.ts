import { create } from 'zustand'
import { localTextStorage } from '#core/platform/index.ts'
import type { FileIndex } from '#core/note-files/file-index.ts'
import { tagsController } from '#core/tags/index.ts'
import {
  activeTabIdOf,
  appStore,
  findNote,
  findTab,
  focusedPaneOf,
  focusedPath,
  vaultTree,
  type AppState,
  type DraggedEntry,
} from '#core/workspace/index.ts'
import { setExpanded, showSection, useShell } from '../shell-store.ts'
import { readFolderIcons, type FolderIconMap } from './folder-icons.ts'

export interface SidebarState {
  isStructureOpen: boolean
  /** The path of the entry that the tree's keys act on. */
  reached: string | null
  /** The selected paths, in the order of their selection. */
  selected: ReadonlySet<string>
  /** The path at which a selection with Shift begins. */
  anchor: string | null
  /** The path of the entry that is being renamed. */
  renaming: string | null
  /** The entry being renamed is a new folder, which is removed if the user cancels. */
  isNewFolder: boolean
  /** The folder for which the icon dialog is open. */
  iconFolder: string | null
  /** On phones, the entries for which a sheet with actions or with folders is open. */
  actionsOf: DraggedEntry | null
  movingOf: DraggedEntry | null
  dragged: DraggedEntry | null
  /** The folder that would receive the drop. */
  dropFolder: string | null
  /** The dragged files come from another program. */
  isFileDrag: boolean
  /** What the names of the shown bookmarks contain. */
  bookmarkFilter: string
  folderIcons: FolderIconMap
}

const untouched: Omit<SidebarState, 'folderIcons'> = {
  isStructureOpen: true,
  reached: null,
  selected: new Set(),
  anchor: null,
  renaming: null,
  isNewFolder: false,
  iconFolder: null,
  actionsOf: null,
  movingOf: null,
  dragged: null,
  dropFolder: null,
  isFileDrag: false,
  bookmarkFilter: '',
}

export const sidebarStore = create<SidebarState>(() => ({
  ...untouched,
  folderIcons: readFolderIcons(localTextStorage),
}))

export const clearSelection = () => sidebarStore.setState({ selected: new Set(), anchor: null })

let openedVault: string | null = null
let offered = new Set<string>()

/**
 * Expands the top folders of a newly opened vault. The tree that is stored for a quick start may lack some of them, so
 * these are expanded once the vault is listed.
 */
function openTopFolders(index: FileIndex): void {
  if (openedVault === index.root) return
  const top = index
    .childrenOf(index.root)
    .flatMap((file) => (file.isDirectory && !offered.has(file.path) ? [file.path] : []))
  if (appStore.getState().notes.length) openedVault = index.root
  if (!top.length) return
  offered = new Set([...offered, ...top])
  useShell.setState(({ expanded }) => ({ expanded: new Set([...expanded, ...top]) }))
}

/** Resets the sidebar for another vault or a new drawer. */
export function resetSidebar(): void {
  openedVault = null
  offered = new Set()
  const active = focusedPath()
  sidebarStore.setState({ ...untouched, reached: active, anchor: active })
  useShell.setState({ section: 'files', expanded: new Set() })
  const { index } = vaultTree.getState()
  if (index) openTopFolders(index)
}

/** Shows the entry in the tree, with a field for its name. */
export function editName(path: string, isNewFolder = false): void {
  const { index } = vaultTree.getState()
  if (path === index?.root) return
  for (let at = path.lastIndexOf('/'); index && at > index.root.length; at = path.lastIndexOf('/', at - 1)) {
    setExpanded(path.slice(0, at), true)
  }
  showSection('files')
  // The notes of a chosen tag would take the place of the tree.
  void tagsController.setActiveTag(null)
  sidebarStore.setState({ isStructureOpen: true, renaming: path, reached: path, isNewFolder })
}

const openTab = (state: AppState) => findTab(state, activeTabIdOf(state, focusedPaneOf(state)))

// The keyboard's place in the tree goes to each note that is opened, also to one that was open already. The place stays
// if another note appears only because the open one was moved, locked or deleted: the user may be working in the tree.
appStore.subscribe((state, before) => {
  const [tab, last] = [openTab(state), openTab(before)]
  if (!tab?.path || (tab.path === last?.path && tab.lastAccess === last.lastAccess)) return
  const { notes } = state
  const isGone = Boolean(last?.path && notes.length && !findNote(notes, last.path))
  // A range of selected entries begins at the open note.
  sidebarStore.setState({ anchor: tab.path, ...(!isGone && notes === before.notes && { reached: tab.path }) })
})

vaultTree.subscribe(({ index }) => index && openTopFolders(index))

// The files section shows the notes of the chosen tag.
appStore.subscribe(({ activeTag }, before) => {
  if (activeTag && activeTag !== before.activeTag) showSection('files')
})
