import type { ShortcutId } from '#shared/settings/index.ts'

const commands = new Map<ShortcutId, () => void>()

/** A feature says what its shortcut does; the window only knows the keys. */
export const registerCommand = (id: ShortcutId, run: () => void) => void commands.set(id, run)
export const commandFor = (id: ShortcutId) => commands.get(id)
