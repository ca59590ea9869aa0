import { event, message, request } from './define.ts'

/** Clipboard, updates, links, notices and install attribution. */
export const systemChannels = {
  clipboardReadText: request<() => string>()('clipboard-read-text'),
  clipboardWriteText: request<(text: string) => true>()('clipboard-write-text'),
  getSquirrelRedirect: request<(...args: any[]) => unknown>()('get-squirrel-redirect'),
  getUpdateState: request<(...args: any[]) => unknown>()('updater:get-state'),
  checkForUpdates: request<(...args: any[]) => unknown>()('updater:check'),
  installUpdate: request<(...args: any[]) => unknown>()('updater:install'),
  getAcquisitionContext: request<(...args: any[]) => unknown>()('get-acquisition-context'),
  markAcquisitionFirstOpenEmitted: request<(...args: any[]) => unknown>()('mark-acquisition-first-open-emitted'),
  onDeepLink: event<unknown>()('yorv-deep-link'),
  onOpenMarkdownFiles: event<string[]>()('open-markdown-files'),
  onNotificationNavigateToTask: event<{ taskId: number }>()('notification-navigate-to-task'),
  onTriggerGSDMode: event()('trigger-gsd-mode'),
  onOpenDailyNoteFromTray: event()('open-daily-note-from-tray'),
  onUpdateStateChanged: event<unknown>()('updater:state-changed'),
  markMarkdownFileOpenReady: message<[]>()('markdown-file-open-ready'),
  changeLanguage: message<[code: string]>()('language-changed'),
}
