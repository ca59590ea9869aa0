import { leadBackFrom } from '#core/focus/focus-trail.ts'
import { isHeld } from '#core/focus/second-press.ts'
import { activeTabIdOf, appStore, focusedPaneOf, focusedPath, tabsOfPane, type PaneId } from '#core/workspace/index.ts'
import { isMacPlatform } from '#core/platform/index.ts'
import { shortcutKeyOf } from '#shared/shortcut-key.ts'
import { closeActiveTab, goOnAfter } from '../actions.ts'
import { editName } from '../sidebar/sidebar-store.ts'

/** Activates the next or previous tab, from the last one the first. */
function stepThroughTabs(step: number): void {
  const state = appStore.getState()
  const pane = focusedPaneOf(state)
  const tabs = tabsOfPane(state.tabs, pane)
  const at = tabs.findIndex(({ id }) => id === activeTabIdOf(state, pane))
  const next = tabs.at(at < 0 ? Math.min(step, 0) : (at + step) % tabs.length)
  if (next) goOnAfter(() => state.setActiveTab(next.id))
}

const AREAS =
  '.window-frame > .side .shell-sidebar:not(.closed), .shell-pane, .main-place:not(.notes), .right-bar:not(.closed)'
/** Selectors for the element of an area that gets the focus: the first one that is visible. */
const LANDINGS = [
  '[role="tree"], [role="application"], .excalidraw[tabindex], .cm-content',
  'input:not([type="checkbox"])',
  '[role="tab"][aria-selected="true"]',
  'button:not(:disabled)',
]

/** The buttons of messages that had the focus. Without them, a message that stays would keep the user from the areas. */
const visited = new WeakSet<HTMLElement>()

/** Moves the focus to a new message that has a button, such as "Undo", and from there back to where it was. */
function visitMessage(): boolean {
  const messages = document.activeElement?.closest('.messages')
  if (messages) return leadBackFrom(messages)
  const button = [...document.querySelectorAll<HTMLElement>('.messages .toast button')].find((one) => !visited.has(one))
  if (!button) return false
  visited.add(button)
  button.focus()
  return true
}

/** Moves the focus to the next area. In a note, the Tab key can't do that, since it indents. */
function stepThroughAreas(step: number): void {
  if (visitMessage()) return
  const areas = [...document.querySelectorAll<HTMLElement>(AREAS)]
  const at = areas.findIndex((area) => area.contains(document.activeElement))
  const area = areas.at(at < 0 ? Math.min(step, 0) : (at + step) % areas.length)
  if (!area) return
  if (area.dataset.pane) appStore.getState().setSplitFocus(area.dataset.pane as PaneId)
  // A note that is shown as a board still has its editor, which is hidden.
  LANDINGS.flatMap((landing) => [...area.querySelectorAll<HTMLElement>(landing)])
    .find((element) => element.checkVisibility({ visibilityProperty: true }))
    ?.focus({ preventScroll: true })
}

/** A click on a note in the tree opens it and leads into its text, where users press F2, too. */
function renameShownInTree(): void {
  const path = focusedPath()
  if (path) editName(path)
}

/**
 * Returns the action of a usual key for tabs and panels. These keys can't be changed, and custom shortcuts come before
 * them.
 */
export function moveKeyAction(event: KeyboardEvent): (() => void) | undefined {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event
  if (altKey || metaKey) return undefined
  const step = shiftKey ? -1 : 1
  if (!ctrlKey && key === 'F2' && !shiftKey) return renameShownInTree
  if (!ctrlKey) return key === 'F6' ? () => stepThroughAreas(step) : undefined
  if (key === 'Tab') return () => stepThroughTabs(step)
  // The menu bar has this key, too. Until the main process has answered, the closing note would take the next letters.
  if (shortcutKeyOf(event) === 'w' && !shiftKey && !isMacPlatform()) return isHeld(event) ? () => {} : closeActiveTab
  if (key === 'PageDown' || key === 'PageUp') return () => stepThroughTabs(key === 'PageUp' ? -1 : 1)
  return undefined
}
