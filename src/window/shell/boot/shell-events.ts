import { notesController, shellController, uiController } from '#core/controllers/index.ts'
import { activeTabIdOf, appStore, findTab, focusedPaneOf, uiStore } from '#core/stores/index.ts'

function closeActiveTab() {
  const state = appStore.getState()
  const tab = findTab(state, activeTabIdOf(state, focusedPaneOf(state)))
  if (tab && !tab.pinned) state.closeTab(tab.id)
  else void shellController.close()
}

function startFocusMode() {
  uiController.setZenMode(true)
  void notesController.openDaily(0, { open: true })
  uiController.gsdModeActivated()
}

/** What the application menu, the global keys and the window itself ask for. */
export function followShellEvents(): () => void {
  const removers = [
    // The window is back already: only the mode that goes with it has to end.
    shellController.onFullScreenChanged((isFull) => !isFull && uiStore.getState().setZenMode(false)),
    shellController.onTriggerCloseActiveTab(closeActiveTab),
    shellController.onTriggerGSDMode(startFocusMode),
  ]
  return () => removers.forEach((remove) => remove())
}
