import { activeTabIdOf, appStore, findNote, findTab, focusedPaneOf } from '#core/stores/index.ts'

/** The note of the pane that has the focus. */
export const useFocusedPath = (): string | null =>
  appStore((state) => findTab(state, activeTabIdOf(state, focusedPaneOf(state)))?.path ?? null)

export const useNoteAt = (path: string | null) => appStore((state) => (path ? findNote(state.notes, path) : undefined))
