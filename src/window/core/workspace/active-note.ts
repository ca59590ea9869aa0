import { appStore } from './app-store.ts'
import { findNote } from './note-list.ts'
import { activeTabIdOf, findTab, focusedPaneOf } from './tab-changes.ts'

/** The note that the main area shows. */
export const activePath = (state = appStore.getState()): string | null =>
  findTab(state, state.activeTabId)?.path ?? null

export const useActivePath = (): string | null => appStore(activePath)

/** The note of the pane that has the focus. */
export const focusedPath = (state = appStore.getState()): string | null =>
  findTab(state, activeTabIdOf(state, focusedPaneOf(state)))?.path ?? null

export const useFocusedPath = (): string | null => appStore(focusedPath)

export const useNoteAt = (path: string | null) => appStore((state) => (path ? findNote(state.notes, path) : undefined))

/** The note that the user works in. With two panes, it is the one in the pane that has the focus. */
export function activeNote(state = appStore.getState()) {
  const path = focusedPath(state)
  return path === null ? undefined : findNote(state.notes, path)
}
