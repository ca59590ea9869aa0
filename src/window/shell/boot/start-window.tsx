import { createRoot } from 'react-dom/client'
import { fileViewFor } from '#core/registry/views.ts'
import { shell } from '#core/runtime/index.ts'
import { openEditors } from '#core/services/open-editors.ts'
import { startVault } from '#core/services/vault-controller.ts'
import { followSettings, settingsService } from '#core/settings/index.ts'
import { useVault } from '#core/stores/vault-store.ts'
import { keepWorkspace, useWorkspace } from '#core/stores/workspace-store.ts'
import { App } from './app.tsx'
import { openFromOutside } from './commands.ts'

/** Draws the window as it was left, then fills it with what the main process answers. */
export function startWindow(root: HTMLElement) {
  const { active } = useWorkspace.getState().tabs
  // The editor is fetched while the frame is drawn.
  if (active) void fileViewFor(active)?.load()
  createRoot(root).render(<App />)
  void settingsService.load()
  followSettings()
  keepWorkspace(() => useVault.getState().path)
  addEventListener('pagehide', () => void openEditors.flush())
  document.addEventListener('visibilitychange', () => document.hidden && void openEditors.flush())
  shell.onOpenNote(openFromOutside)
  shell.onOpenFiles((paths) => paths.forEach(openFromOutside))
  void startVault().then(() => shell.readyForFiles())
}
