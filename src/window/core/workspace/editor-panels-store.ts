import { create } from 'zustand'
import type { UnlinkedMention } from '#shared/channels/indexing.ts'
import type { BacklinkRow } from '#shared/database/index.ts'
import { pathAfterMove } from '#shared/paths/index.ts'

export interface OutlineHeading {
  level: number
  text: string
  /** Counted from 1. */
  line: number
}

export interface BacklinksPanelState {
  isOpen: boolean
  isLoading: boolean
  backlinks: BacklinkRow[]
  unlinkedMentions: UnlinkedMention[]
  count: number
  unlinkedCount: number
  activeTab: 'linked' | 'unlinked'
}

export interface EditorFocusOptions {
  /** A cursor that stands at the start goes to the end. */
  goesOn?: boolean
  /** Instead of the end, `goesOn` leads to the place with so many characters behind it. */
  charactersBehind?: number
  /** Returns the line, counted from 1, to which the cursor goes; null leaves it where it is. */
  findLine?(text: string): number | null
  /** The dialogs that were open already: only a newer one keeps the focus. */
  dialogs?: readonly Element[]
}

/** Asks the editor of one tab for the focus; it answers once its note is loaded. */
export interface EditorFocusRequest extends EditorFocusOptions {
  path: string
  tabId: string
  requestId: number
}

interface EditorPanelsState {
  backlinksPanel: BacklinksPanelState
  outlinePanel: { isOpen: boolean; headings: OutlineHeading[] }
  newlyCreatedNotePath: string | null
  pendingEditorFocus: EditorFocusRequest | null
  editorFocusRequestId: number
  /** Counted from 1. */
  pendingScrollLine: number | null
  /** Grows, so that the same line can be asked for twice. */
  pendingScrollVersion: number
}

export interface EditorPanelsStore extends EditorPanelsState {
  toggleBacklinksPanel(): void
  setBacklinksPanelOpen(isOpen: boolean): void
  setBacklinksLoading(isLoading: boolean): void
  setBacklinksData(data: Pick<BacklinksPanelState, 'backlinks' | 'count' | 'unlinkedMentions'>): void
  clearBacklinks(): void
  setBacklinksActiveTab(tab: BacklinksPanelState['activeTab']): void
  toggleOutlinePanel(): void
  setOutlinePanelOpen(isOpen: boolean): void
  updateOutlineHeadings(headings: OutlineHeading[]): void
  setPendingScrollLine(line: number | null): void
  setNewlyCreatedNotePath(path: string | null): void
  requestEditorFocus(path: string, tabId: string, options?: EditorFocusOptions): void
  /** A newer request stays. */
  consumeEditorFocus(requestId: number): void
  /** Called after a note or folder was renamed: what is asked of its notes is still to be done, and references lead there. */
  followMove(oldPath: string, newPath: string): void
  reset(): void
}

const createState = (): EditorPanelsState => ({
  backlinksPanel: {
    isOpen: false,
    isLoading: false,
    backlinks: [],
    unlinkedMentions: [],
    count: 0,
    unlinkedCount: 0,
    activeTab: 'linked',
  },
  outlinePanel: { isOpen: false, headings: [] },
  newlyCreatedNotePath: null,
  pendingEditorFocus: null,
  editorFocusRequestId: 0,
  pendingScrollLine: null,
  pendingScrollVersion: 0,
})

const createEditorPanelsStore = () =>
  create<EditorPanelsStore>((set) => {
    const setBacklinks = (changes: Partial<BacklinksPanelState>) =>
      set(({ backlinksPanel }) => ({ backlinksPanel: { ...backlinksPanel, ...changes } }))
    const setOutline = (changes: Partial<EditorPanelsState['outlinePanel']>) =>
      set(({ outlinePanel }) => ({ outlinePanel: { ...outlinePanel, ...changes } }))
    return {
      ...createState(),
      toggleBacklinksPanel: () =>
        set(({ backlinksPanel }) => ({ backlinksPanel: { ...backlinksPanel, isOpen: !backlinksPanel.isOpen } })),
      setBacklinksPanelOpen: (isOpen) => setBacklinks({ isOpen }),
      setBacklinksLoading: (isLoading) => setBacklinks({ isLoading }),
      setBacklinksData: ({ backlinks, count, unlinkedMentions }) =>
        setBacklinks({ backlinks, count, unlinkedMentions, unlinkedCount: unlinkedMentions.length, isLoading: false }),
      clearBacklinks: () => setBacklinks({ backlinks: [], unlinkedMentions: [], count: 0, unlinkedCount: 0 }),
      setBacklinksActiveTab: (activeTab) => setBacklinks({ activeTab }),
      toggleOutlinePanel: () =>
        set(({ outlinePanel }) => ({ outlinePanel: { ...outlinePanel, isOpen: !outlinePanel.isOpen } })),
      setOutlinePanelOpen: (isOpen) => setOutline({ isOpen }),
      updateOutlineHeadings: (headings) => setOutline({ headings }),
      setPendingScrollLine: (pendingScrollLine) =>
        set(({ pendingScrollVersion }) => ({
          pendingScrollLine,
          pendingScrollVersion: pendingScrollVersion + (pendingScrollLine === null ? 0 : 1),
        })),
      setNewlyCreatedNotePath: (newlyCreatedNotePath) => set({ newlyCreatedNotePath }),
      requestEditorFocus: (path, tabId, options) =>
        set((state) => {
          const requestId = state.editorFocusRequestId + 1
          return { editorFocusRequestId: requestId, pendingEditorFocus: { ...options, path, tabId, requestId } }
        }),
      consumeEditorFocus: (requestId) =>
        set((state) => (state.pendingEditorFocus?.requestId === requestId ? { pendingEditorFocus: null } : state)),
      followMove: (oldPath, newPath) =>
        set(({ pendingEditorFocus: asked, newlyCreatedNotePath: created, backlinksPanel }) => {
          const move = (path: string) => pathAfterMove(path, oldPath, newPath)
          const moveSources = <Row extends { source_path: string }>(rows: Row[]) =>
            rows.some(({ source_path: path }) => move(path) !== path)
              ? rows.map((row) => ({ ...row, source_path: move(row.source_path) }))
              : rows
          const backlinks = moveSources(backlinksPanel.backlinks)
          const unlinkedMentions = moveSources(backlinksPanel.unlinkedMentions)
          const isSame = backlinks === backlinksPanel.backlinks && unlinkedMentions === backlinksPanel.unlinkedMentions
          return {
            pendingEditorFocus: asked && { ...asked, path: move(asked.path) },
            newlyCreatedNotePath: created && move(created),
            backlinksPanel: isSame ? backlinksPanel : { ...backlinksPanel, backlinks, unlinkedMentions },
          }
        }),
      reset: () => set(createState()),
    }
  })

export const editorPanelsStore = createEditorPanelsStore()
