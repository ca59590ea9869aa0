import { appStore, findTab } from '#core/stores/index.ts'

/** The note that the main area shows. */
export const activePath = (state = appStore.getState()): string | null => findTab(state, state.activeTabId)?.path ?? null

export const useActivePath = (): string | null => appStore(activePath)
