import { currentBindings, formatShortcut, isTakenInNotes, SHORTCUTS, type ShortcutId } from '#shared/settings/index.ts'
import { isMacPlatform } from '../platform/index.ts'
import type { Command } from '../registry/commands.ts'
import { settingsStore } from './settings-store.ts'

const byId = new Map(SHORTCUTS.map((shortcut) => [shortcut.id, shortcut]))

/** What the user has to press now; empty for nothing. */
export const bindingOf = (id: ShortcutId, { settings } = settingsStore.getState()): string =>
  currentBindings(byId.get(id)!, settings)[0]!

/** The keys of a shortcut as the user set them, as `Ctrl+N`. */
export const useKeysOf = (id: ShortcutId | undefined): string =>
  settingsStore((state) => (id ? formatShortcut(bindingOf(id, state), isMacPlatform()) : ''))

/** Empty if they don't run the command there. */
export function keysOfCommand({ shortcut, fixedKeys }: Command, isInNote = false): string {
  const keys = shortcut ? bindingOf(shortcut) : fixedKeys
  if (isInNote && shortcut && isTakenInNotes(byId.get(shortcut)!, keys!)) return ''
  return formatShortcut(keys, isMacPlatform())
}
