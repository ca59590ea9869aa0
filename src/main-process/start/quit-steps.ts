import { savePages } from '../shell/save-pages.ts'
import type { Services } from './program.ts'

/** How the program ends, in this order. */
export const quitSteps: [name: string, run: (services: Services) => unknown][] = [
  // First, while everything still runs that a saved note needs.
  ['unsaved texts', ({ pages }) => savePages(pages)],
  ['task notifications', ({ notices }) => notices.stopTaskNotifications()],
  ['automations', ({ scheduler }) => scheduler.stopCronScheduler()],
  ['usage ping', ({ usagePing }) => usagePing.stop()],
  ['tray', ({ tray }) => tray.destroyTray()],
  ['quick capture', ({ windows }) => windows.destroyQuickCaptureWindow()],
  ['shortcuts', ({ desktop }) => desktop.unregisterShortcuts()],
  ['file watcher', ({ watcher }) => watcher.stopWatching()],
  ['embeddings', ({ indexing }) => indexing.stopEmbeddingProcess('Application closing')],
  ['index readers', ({ indexing }) => indexing.closeReaders()],
  ['spelling', ({ spelling }) => spelling.stop()],
  ['windows', ({ desktop }) => desktop.close()],
  ['page server', ({ server }) => server.close()],
  ['index database', ({ index }) => index.getDb().close()],
]
