import { clicksIntoTexts } from '../focus/typed-ahead.ts'
import { appStore } from '../workspace/app-store.ts'
import { activeTabIdOf, focusedPaneOf } from '../workspace/tab-changes.ts'

/** Counts what was opened, and what is still being looked for or made to be opened. */
let opened = 0
export const countOpening = (): void => void opened++

function placeOfUser(): string {
  const state = appStore.getState()
  const pane = focusedPaneOf(state)
  return [state.vaultPath, state.currentView, pane, activeTabIdOf(state, pane), opened, clicksIntoTexts()].join('\n')
}

/**
 * Call this before you look for or make something that opens afterwards. The function that it returns tells whether the user
 * has gone elsewhere since: then nothing may open over what they do there.
 */
export function followUser(): () => boolean {
  countOpening()
  const place = placeOfUser()
  return () => placeOfUser() !== place
}
