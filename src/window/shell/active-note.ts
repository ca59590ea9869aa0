import { activeTabIdOf, appStore, findTab, focusedPaneOf } from '#core/workspace/index.ts'

/** The note that the main area shows. */
export const activePath = (state = appStore.getState()): string | null =>
  findTab(state, state.activeTabId)?.path ?? null

export const useActivePath = (): string | null => appStore(activePath)

/** The note of the pane that has the focus. */
export const focusedPath = (state = appStore.getState()): string | null =>
  findTab(state, activeTabIdOf(state, focusedPaneOf(state)))?.path ?? null
