import { brainstormController } from '../brainstorm/index.ts'
import { canvasController } from '../drawings/index.ts'
import { followUser, notesController, openLater, tellOfOpenItem } from '../notes/index.ts'
import { appStore, focusedPath, uiController, uiStore } from '../workspace/index.ts'

export const newItemActions = {
  async newDiagram(): Promise<boolean> {
    const startedIn = focusedPath()
    if (appStore.getState().splitView.enabled) appStore.getState().closeSplitView()
    const open = openLater(notesController.open)
    const made = await canvasController.create(null, 'Untitled')
    if (!made.success) {
      uiController.showToast(made.error ?? 'The drawing could not be created', 'error')
      return false
    }
    open(made.filePath, 'read', true, 'canvas')
    tellOfOpenItem('drawing', made.filePath, startedIn)
    return true
  },
  /** Opens the home board, and creates it if there is none. */
  async openMindMap(source: 'command_palette' | 'dashboard_tile'): Promise<boolean> {
    const hasUserLeft = followUser()
    const home = await brainstormController.ensureDefaultBoard(source)
    if (!home.success) uiController.showToast(home.error, 'error')
    else if (!hasUserLeft()) brainstormController.openBoard(home.path, source)
    return home.success
  },
  openVoiceRecorder: (): void => uiStore.getState().openVoiceRecorder(),
}
