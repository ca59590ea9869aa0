import { settingsStore } from '#core/settings/index.ts'
import { currentBindings, formatShortcut, SHORTCUTS, type ShortcutId } from '#shared/settings/index.ts'

const mac = navigator.platform.startsWith('Mac')
const byId = new Map(SHORTCUTS.map((shortcut) => [shortcut.id, shortcut]))

/** The keys of a command as the user set them, as `Ctrl+N`. */
export const useKeysOf = (id: ShortcutId): string =>
  settingsStore((state) => formatShortcut(currentBindings(byId.get(id)!, state.settings)[0], mac))
