import { trackEvent, type TrackEvent } from '../telemetry/track-event.ts'
import { editorPanelsStore, type BacklinksPanelState, type EditorPanelsStore } from './editor-panels-store.ts'

interface EditorPanelsControllerOptions {
  store?: { getState(): EditorPanelsStore }
  track?: TrackEvent
}

/** What screens, shortcuts and commands do with the panels beside a note, and with its focus. */
const createEditorPanelsController = ({
  store = editorPanelsStore,
  track = trackEvent,
}: EditorPanelsControllerOptions = {}) => ({
  toggleBacklinks: (): void => store.getState().toggleBacklinksPanel(),
  setBacklinksOpen: (open: boolean): void => store.getState().setBacklinksPanelOpen(open),
  setBacklinksActiveTab: (tab: BacklinksPanelState['activeTab']): void => store.getState().setBacklinksActiveTab(tab),
  toggleOutline: (): void => store.getState().toggleOutlinePanel(),
  setOutlineOpen: (open: boolean): void => store.getState().setOutlinePanelOpen(open),
  requestEditorFocus: (path: string, tabId: string): void => store.getState().requestEditorFocus(path, tabId),
  consumeEditorFocus: (requestId: number): void => store.getState().consumeEditorFocus(requestId),
  outlineOpened: () => void track('outline_opened'),
  outlineHeadingClicked: (level: number) => void track('outline_heading_clicked', { heading_level: level }),
})

export const editorPanelsController = createEditorPanelsController()
