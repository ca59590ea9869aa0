import { create } from 'zustand'
import { localTextStorage } from '#core/platform/index.ts'
import type { FileIndex } from '#core/note-files/file-index.ts'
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
  /** Where the keyboard stands in the tree. */
  reached: string | null
  /** In the order in which they were chosen. */
  selected: ReadonlySet<string>
  /** Where a range begins. */
  anchor: string | null
  /** The entry whose name has become a field. */
  renaming: string | null
  /** It is a folder that was made a moment ago. */
  isNewFolder: boolean
  /** The folder whose icon is being chosen. */
  iconFolder: string | null
  /** Entries whose sheets are open, on phones. */
  actionsOf: DraggedEntry | null
  movingOf: DraggedEntry | null
  dragged: DraggedEntry | null
  /** The folder that a drop would go into. */
  dropFolder: string | null
  /** What is being dragged comes from outside. */
  isFileDrag: boolean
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
}

export const sidebarStore = create<SidebarState>(() => ({
  ...untouched,
  folderIcons: readFolderIcons(localTextStorage),
}))

export const clearSelection = () => sidebarStore.setState({ selected: new Set(), anchor: null })

let openedVault: string | null = null
let offered = new Set<string>()

/** A tree begins with its top folders open. Those that a kept tree lacked follow with the whole one. */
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

/** The sidebar begins anew, as it does in each vault and each drawer. */
export function resetSidebar(): void {
  openedVault = null
  offered = new Set()
  const active = focusedPath()
  sidebarStore.setState({ ...untouched, reached: active, anchor: active })
  useShell.setState({ section: 'files', expanded: new Set() })
  const { index } = vaultTree.getState()
  if (index) openTopFolders(index)
}

/** Opens the name of an entry for writing, wherever the sidebar is just now. */
export function editName(path: string, isNewFolder = false): void {
  const { index } = vaultTree.getState()
  if (path === index?.root) return
  for (let at = path.lastIndexOf('/'); index && at > index.root.length; at = path.lastIndexOf('/', at - 1)) {
    setExpanded(path.slice(0, at), true)
  }
  showSection('files')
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

// The notes of a tag stand among the files. Their list is new also when the same tag was chosen again.
appStore.subscribe(({ activeTag, tagNotePaths }, before) => {
  if (activeTag && (activeTag !== before.activeTag || tagNotePaths !== before.tagNotePaths)) showSection('files')
})
