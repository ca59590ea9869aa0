import { uiController } from '#core/workspace/index.ts'
import type { WindowEventName, WindowEvents } from '#core/registry/window-events.ts'
import { newNoteByEvent, openDailyNote, openSearch, startSearch } from '../boot/commands.ts'
import { openScreen } from '../overlays/open-screens.ts'

type Handlers = { [Name in WindowEventName]?: (detail: WindowEvents[Name]) => void }

const settingsAt = (category: string) => () => uiController.requestSettings(category)

/** What the workspace does when another part of the window asks for a screen. */
export const WINDOW_EVENTS: Handlers = {
  'yorv:open-search': openSearch,
  'yorv:open-quick-capture': () => openScreen('quick-capture', { initialContent: '' }),
  'yorv:open-daily-note': () => void openDailyNote(),
  'yorv:new-note': newNoteByEvent,
  'open-mood-picker': () => openScreen('mood-picker'),
  'open-sync-settings': settingsAt('sync'),
  'open-account-settings': settingsAt('account'),
  'open-ai-settings': settingsAt('ai'),
  'open-inbox-settings': settingsAt('inbox'),
  'open-integrations-settings': settingsAt('integrations'),
  'excalidraw-modal-open': (detail) => detail?.filePath && openScreen('drawing', { filePath: detail.filePath }),
  'presentation-open': (detail) =>
    detail?.content && openScreen('presentation', { content: detail.content, source: detail.source || 'unknown' }),
  'open-insert-template': () => openScreen('insert-template'),
  'yorv:open-task-quick-capture': () => openScreen('task-capture', { initialText: '' }),
  'yorv:open-vault-search': startSearch,
}
