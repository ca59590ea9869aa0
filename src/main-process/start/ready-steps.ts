import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { DAY_MS } from '#shared/paths/index.ts'
import { cleanOrphanedTasks, createTaskBroadcasts, prepareScan } from '../indexing/index.ts'
import { LINK_SCHEME } from '../shell/deep-links.ts'
import { registerMarkdownFileAssociations } from '../shell/file-associations.ts'
import type { Services } from './program.ts'

/** What happens once there is a desktop, in this order. A step that fails is logged, and the next one runs. */
export const readySteps: [name: string, run: (services: Services) => unknown][] = [
  // Not awaited: a code that came with this launch may still be asked about.
  ['attribution', ({ attribution }) => void attribution.closeHandoffWindow()],
  [
    'language',
    ({ getSetting, setLanguage }) => {
      const language = getSetting('appearance.language', 'auto')
      if (language !== 'auto') setLanguage(language)
    },
  ],
  ['main window', ({ windows }) => windows.createMainWindow()],
  ['listing worker', prepareScan],
  // Not awaited: the keyring may first ask the user.
  ['plaintext secrets', ({ desktop, settings }) => void desktop.keystore.ready.then(settings.migratePlaintextSecrets)],
  [
    'what earlier versions left',
    ({ dataFolder }) => void rm(join(dataFolder, 'Service Worker'), { recursive: true, force: true }).catch(() => {}),
  ],
  ['tray', ({ tray }) => tray.createTray()],
  ['links', registerLinks],
  [
    'file associations',
    ({ packaged }) => {
      if (process.platform !== 'win32' || !packaged) return
      registerMarkdownFileAssociations().catch((error) =>
        console.error('[Main] Failed to register Markdown file associations:', error),
      )
    },
  ],
  [
    'usage ping',
    ({ desktop, usagePing }) => {
      usagePing.start()
      desktop.onResume(usagePing.onActivity)
    },
  ],
  ['task notifications', ({ notices }) => void notices.startTaskNotifications()],
  ['automations', ({ scheduler }) => scheduler.startCronScheduler()],
  [
    'orphaned tasks',
    ({ index }) => {
      void cleanOrphanedTasks(index, ' on startup')
      setInterval(() => void cleanOrphanedTasks(index), DAY_MS).unref()
    },
  ],
  [
    'indexing events',
    ({ index, indexing, pages }) => {
      index.setPostReconcileCallback(createTaskBroadcasts(index, pages))
      indexing.setOnIndexingComplete(() => pages.main()?.send('indexing-complete'))
    },
  ],
  [
    'embedding model',
    ({ getSetting, indexing }) => {
      if (getSetting('ai.semanticSearch', true)) void indexing.warmUpEmbeddings()
    },
  ],
  ['global shortcuts', registerShortcuts],
]

/** Tests must not become the user's program for links. */
function registerLinks({ desktop, programFolder }: Services) {
  if (process.env.YORV_TEST_USER_DATA_PATH || process.env.YORV_TEST_VAULT_PATH) return
  void desktop.registerLinkScheme(LINK_SCHEME, [join(programFolder, 'yorv')])
}

async function registerShortcuts({ desktop, windows }: Services) {
  const mac = process.platform === 'darwin'
  const shortcuts: [keys: string, run: () => void, refused: string][] = [
    [
      mac ? 'Ctrl+Shift+N' : 'Alt+Shift+N',
      () => void windows.openCapture('quickCapture'),
      '[Main] Failed to register quick capture shortcut',
    ],
    [
      mac ? 'Ctrl+Shift+J' : 'Alt+Shift+J',
      () => void windows.openCapture('jot'),
      '[Main] Failed to register scratchpad jot shortcut',
    ],
    [
      mac ? 'Cmd+Option+G' : 'Ctrl+Alt+G',
      () => {
        windows.showMainWindow()
        windows.sendWhenReady('trigger-gsd-mode')
      },
      '[Main] Failed to register GSD mode shortcut',
    ],
    [
      'Ctrl+Shift+Y',
      () => void windows.openCapture('taskCapture'),
      '[Main] Failed to register task quick-capture shortcut',
    ],
  ]
  for (const [keys, run, refused] of shortcuts) {
    if ((await desktop.registerShortcut(keys, run)) !== 'set') console.warn(refused)
  }
}
