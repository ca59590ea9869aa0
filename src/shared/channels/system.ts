import { event, message, request } from './define.ts'

export interface UpdateState {
  status: 'unsupported' | 'checking' | 'available' | 'not-available' | 'downloaded' | 'error'
  error?: string
  newVersion?: string
  lastCheckedAt?: number
}

/** Clipboard, updates, links, notices and install attribution. */
export const systemChannels = {
  clipboardReadText: request<() => string>()('clipboard-read-text'),
  clipboardWriteText: request<(text: string) => true>()('clipboard-write-text'),
  getSquirrelRedirect: request<(...args: any[]) => unknown>()('get-squirrel-redirect'),
  getUpdateState: request<() => UpdateState>()('updater:get-state'),
  checkForUpdates: request<() => UpdateState | null>()('updater:check'),
  installUpdate: request<() => unknown>()('updater:install'),
  getAcquisitionContext: request<(...args: any[]) => unknown>()('get-acquisition-context'),
  markAcquisitionFirstOpenEmitted: request<(...args: any[]) => unknown>()('mark-acquisition-first-open-emitted'),
  onDeepLink: event<unknown>()('yorv-deep-link'),
  onOpenMarkdownFiles: event<string[]>()('open-markdown-files'),
  onNotificationNavigateToTask: event<{ taskId: number }>()('notification-navigate-to-task'),
  onTriggerGSDMode: event()('trigger-gsd-mode'),
  onOpenDailyNoteFromTray: event()('open-daily-note-from-tray'),
  onUpdateStateChanged: event<UpdateState>()('updater:state-changed'),
  markMarkdownFileOpenReady: message<[]>()('markdown-file-open-ready'),
  changeLanguage: message<[code: string]>()('language-changed'),
}
