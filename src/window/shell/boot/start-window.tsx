import { createRoot } from 'react-dom/client'
import {
  analyticsBootstrap,
  bookmarksController,
  fileWatcher,
  notesController,
  protectedFilesService,
  vaultController,
  vaultPreferencesAccessor,
} from '#core/controllers/index.ts'
import { setUiLanguage, startTranslations } from '#core/language/index.ts'
import { fileViewFor } from '#core/registry/views.ts'
import { setRuntimeVaultDir, shell } from '#core/runtime/index.ts'
import { changeUiLanguage, followSettings, setLanguageChangeHandler, settingsService } from '#core/settings/index.ts'
import { appStore, uiStore } from '#core/stores/index.ts'
import { say } from '#core/ui/index.ts'
import { activePath } from '../active-note.ts'
import { openNote } from '../note-actions.ts'
import { useShell } from '../shell-store.ts'
import { App } from './app.tsx'
import { saveAll } from './commands.ts'
import { keepWorkspace, showKeptWorkspace } from './kept-workspace.ts'
import { createSessionSaveScheduler } from './session-autosave.ts'
import { followShellEvents } from './shell-events.ts'

/** Everything that asks for files of the vault does so in the one that the workspace shows. */
function followVaultPath() {
  setRuntimeVaultDir(appStore.getState().vaultPath)
  appStore.subscribe((state, before) => {
    if (state.vaultPath !== before.vaultPath) setRuntimeVaultDir(state.vaultPath)
  })
}

function showToasts() {
  uiStore.subscribe(({ toast }, before) => {
    if (toast && toast !== before.toast) say(toast.type, toast.message, toast.action && { label: toast.action.label, run: toast.action.onPress })
  })
}

/** A vault on a disk that is not connected is no empty vault. */
export async function checkVault() {
  const { vaultPath } = appStore.getState()
  const isThere = !vaultPath || (await vaultController.pathExists(vaultPath).catch(() => false))
  useShell.setState({ vault: isThere ? 'known' : 'missing' })
}

async function loadStored() {
  void protectedFilesService.syncSessions()
  await Promise.all([vaultController.loadSettings(), settingsService.load(), bookmarksController.load()])
  await checkVault()
  fileWatcher()
  createSessionSaveScheduler({ store: appStore, preferences: vaultPreferencesAccessor }).start()
  const isAnalyticsOn = () => settingsService.get('privacy.analyticsEnabled')
  const noteCount = appStore.getState().notes.filter(({ isDirectory }) => !isDirectory).length
  void analyticsBootstrap.init(isAnalyticsOn(), noteCount, isAnalyticsOn)
  await setUiLanguage(settingsService.get('appearance.language') || 'auto')
}

/** Draws the window as it was left, then fills it with what the main process answers. */
export function startWindow(root: HTMLElement) {
  setLanguageChangeHandler(changeUiLanguage)
  void startTranslations()
  showKeptWorkspace()
  followVaultPath()
  const active = activePath()
  // The editor is fetched while the frame is drawn.
  if (active) void fileViewFor(active)?.load()
  createRoot(root).render(<App />)
  showToasts()
  followShellEvents()
  followSettings()
  keepWorkspace()
  addEventListener('pagehide', () => void saveAll())
  document.addEventListener('visibilitychange', () => document.hidden && void saveAll())
  notesController.onOpenNoteRequest((path) => openNote(path))
  shell.onOpenFiles((paths) => paths.forEach((path) => openNote(path, true)))
  void loadStored().then(() => shell.readyForFiles())
}
