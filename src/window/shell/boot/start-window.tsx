import { StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { fileWatcher } from '#core/vault/index.ts'
import { startTranslations } from '#core/language/index.ts'
import { openEditorRegistry } from '#core/note-files/index.ts'
import { followCaptureShown } from '#core/registry/capture-shown.ts'
import { holdKeysFor, holdKeysForFirstText } from '#core/registry/typed-ahead.ts'
import { fileViewFor } from '#core/registry/views.ts'
import { setRuntimeVaultDir } from '#core/runtime/index.ts'
import { captureCrashException, registerCrashReporter } from '#core/telemetry/index.ts'
import { changeUiLanguage, followSettings, setLanguageChangeHandler, settingsStore } from '#core/settings/index.ts'
import { appStore, activePath } from '#core/workspace/index.ts'
import { App } from './app.tsx'
import { saveAll } from '../actions.ts'
import { ErrorBoundary } from '../parts/error-boundary.tsx'
import { keepWorkspace, showKeptWorkspace } from './kept-workspace.ts'
import { RuntimeContextProvider } from './runtime-context-provider.tsx'
import { crashClient } from './services/crash-client.ts'
import { giveMemoryBack, tidyIndex } from './services/when-unused.ts'
import { keepFieldsPrivate } from './services/keep-fields-private.ts'
import { pasteOnlyIntoTexts } from './services/paste-only-into-texts.ts'
import { loadStored } from './start-up.ts'
import { WINDOW_MODE } from './window-mode.ts'

/** Everything that asks for files of the vault does so in the one that the workspace shows. */
function followVaultPath() {
  setRuntimeVaultDir(appStore.getState().vaultPath)
  appStore.subscribe((state, before) => {
    if (state.vaultPath !== before.vaultPath) setRuntimeVaultDir(state.vaultPath)
  })
}

/** Whoever logs out goes to a menu first; after that, there may be no time left for saving. */
const secureTexts = () =>
  settingsStore.getState().getSetting('editor.autoSaveDelay') ? saveAll() : openEditorRegistry.keepCopies()

/** Not tied to what is drawn: it runs once for the window, however often its root is drawn anew. */
function startMainWindow() {
  showKeptWorkspace()
  followVaultPath()
  const active = activePath()
  // The editor is fetched while the frame is drawn.
  const view = active ? fileViewFor(active) : undefined
  void view?.load()
  if (view?.id === 'note') holdKeysForFirstText()
  keepWorkspace()
  giveMemoryBack()
  tidyIndex()
  addEventListener('pagehide', () => void saveAll())
  addEventListener('blur', () => void secureTexts())
  document.addEventListener('visibilitychange', () => document.hidden && void saveAll())
  void loadStored().then(fileWatcher)
}

/** Draws the window as it was left, then fills it with what the main process answers. */
export function startWindow(root: HTMLElement) {
  void startTranslations()
  setLanguageChangeHandler(changeUiLanguage)
  registerCrashReporter(crashClient)
  addEventListener('error', ({ error }) => error && captureCrashException(error))
  addEventListener('unhandledrejection', ({ reason }) => captureCrashException(reason))
  followSettings()
  keepFieldsPrivate()
  pasteOnlyIntoTexts()
  if (WINDOW_MODE === 'main') startMainWindow()
  else followCaptureShown(WINDOW_MODE)
  const draw = () =>
    createRoot(root).render(
      <StrictMode>
        <ErrorBoundary>
          <RuntimeContextProvider>
            <App />
          </RuntimeContextProvider>
        </ErrorBoundary>
      </StrictMode>,
    )
  if (WINDOW_MODE === 'main') return draw()
  // A small window is shown while its field is still being loaded, and somebody types already.
  flushSync(draw)
  holdKeysFor()
}
