import { brainstormController } from '../brainstorm/index.ts'
import { canvasController } from '../drawings/index.ts'
import { notesController } from '../notes/index.ts'
import { appStore, uiController, uiStore } from '../workspace/index.ts'

export const newItemActions = {
  async newDiagram(): Promise<void> {
    if (appStore.getState().splitView.enabled) appStore.getState().closeSplitView()
    const made = await canvasController.create(null, 'Untitled')
    if (made.success) notesController.open(made.filePath, 'read', true, 'canvas')
    else uiController.showToast(made.error ?? 'The drawing could not be created', 'error')
  },
  /** Opens the home board, and creates it if there is none. */
  async openMindMap(source: 'command_palette' | 'dashboard_tile'): Promise<void> {
    const home = await brainstormController.ensureDefaultBoard(source)
    if (home.success) brainstormController.openBoard(home.path, source)
    else uiController.showToast(home.error, 'error')
  },
  openVoiceRecorder: (): void => uiStore.getState().openVoiceRecorder(),
}
