import { uiController } from '#core/controllers/index.ts'
import { isMacPlatform, isNativeMobile } from '#core/ports/index.ts'
import { commandFor } from '#core/registry/commands.ts'
import { settingsStore } from '#core/settings/index.ts'
import { uiStore } from '#core/stores/index.ts'
import { currentBindings, matchesShortcut, SHORTCUTS } from '#shared/settings/index.ts'
import { SHORTCUT_ACTIONS } from './shortcut-actions.ts'

/** The keys of the whole window. What an editor, a field or a dialog made something of is theirs. */
export function pressKeys(event: KeyboardEvent): void {
  if (event.key === 'Escape' && uiStore.getState().zenMode) {
    event.preventDefault()
    return uiController.setZenMode(false)
  }
  if (event.defaultPrevented || event.isComposing || isNativeMobile()) return
  const { settings } = settingsStore.getState()
  const mac = isMacPlatform()
  for (const shortcut of SHORTCUTS) {
    const run = commandFor(shortcut.id) ?? SHORTCUT_ACTIONS[shortcut.id]
    if (!run || !currentBindings(shortcut, settings).some((binding) => matchesShortcut(event, binding, mac))) continue
    event.preventDefault()
    return void run()
  }
}
