import { trackEvent } from '../telemetry/track-event.ts'
import { editorPanelsStore, type BacklinksPanelState } from './editor-panels-store.ts'

/** What screens, shortcuts and commands do with the panels beside a note, and with its focus. */
export const editorPanelsController = {
  toggleBacklinks: (): void => editorPanelsStore.getState().toggleBacklinksPanel(),
  setBacklinksOpen: (open: boolean): void => editorPanelsStore.getState().setBacklinksPanelOpen(open),
  setBacklinksActiveTab: (tab: BacklinksPanelState['activeTab']): void =>
    editorPanelsStore.getState().setBacklinksActiveTab(tab),
  toggleOutline: (): void => editorPanelsStore.getState().toggleOutlinePanel(),
  setOutlineOpen: (open: boolean): void => editorPanelsStore.getState().setOutlinePanelOpen(open),
  requestEditorFocus: (path: string, tabId: string): void =>
    editorPanelsStore.getState().requestEditorFocus(path, tabId),
  consumeEditorFocus: (requestId: number): void => editorPanelsStore.getState().consumeEditorFocus(requestId),
  outlineOpened: () => void trackEvent('outline_opened'),
  outlineHeadingClicked: (level: number) => void trackEvent('outline_heading_clicked', { heading_level: level }),
}
