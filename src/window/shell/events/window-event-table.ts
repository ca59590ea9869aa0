import type { WindowEventName, WindowEvents } from '#core/registry/window-events.ts'
import { openScreen } from '../overlays/open-screens.ts'

type Handlers = { [Name in WindowEventName]?: (detail: WindowEvents[Name]) => void }

/** Events that bring what is to be shown; those that only ask for something run a command. */
export const WINDOW_EVENTS: Handlers = {
  'excalidraw-modal-open': (detail) => detail?.filePath && openScreen('drawing', { filePath: detail.filePath }),
  'presentation-open': (detail) =>
    detail?.content && openScreen('presentation', { content: detail.content, source: detail.source || 'unknown' }),
}
