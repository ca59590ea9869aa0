import { uiController, uiStore } from '#core/workspace/index.ts'
import { isMacPlatform, isNativeMobile } from '#core/platform/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { currentBindings, matchesShortcut, SHORTCUTS, type ShortcutId } from '#shared/settings/index.ts'
import { shortcutKeyOf } from '#shared/shortcut-key.ts'
import { moveKeyAction } from './move-keys.ts'

const isTextTarget = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, .cm-content'))

/**
 * Outside a text field, Ctrl+A would select the text of the whole window. This is called before the key reaches any
 * view, and prevents that after all of them, since a view may select its own entries instead.
 */
export function keepTextUnselected(event: KeyboardEvent): void {
  const isSelectAll = (isMacPlatform() ? event.metaKey : event.ctrlKey) && shortcutKeyOf(event) === 'a'
  if (!isSelectAll || isTextTarget(event.target)) return
  // If something stops this key, the listener gets the next one, which has to work.
  addEventListener('keydown', (press) => press === event && press.preventDefault(), { once: true })
}

/** Calls `leave` first if it leads away from the open dialogs. */
type Action = (leave?: () => void) => unknown
type ActionOf = (id: ShortcutId) => Action | undefined

/** Returns the action of the first shortcut that has these keys. */
export function shortcutAction(event: KeyboardEvent, actionOf: ActionOf): Action | undefined {
  const { settings } = settingsStore.getState()
  const mac = isMacPlatform()
  for (const shortcut of SHORTCUTS) {
    if ('listener' in shortcut) continue
    const run = actionOf(shortcut.id)
    if (run && currentBindings(shortcut, settings).some((binding) => matchesShortcut(event, binding, mac))) return run
  }
  return undefined
}

/** Runs the shortcuts of the window, unless an editor, field or dialog has handled the key. */
export function pressKeys(event: KeyboardEvent, actionOf: ActionOf): void {
  if (event.defaultPrevented || event.isComposing) return
  if (event.key === 'Escape' && uiStore.getState().zenMode) {
    event.preventDefault()
    return uiController.setZenMode(false)
  }
  if (isNativeMobile()) return
  const run = shortcutAction(event, actionOf) ?? moveKeyAction(event)
  if (!run) return
  event.preventDefault()
  run()
}
