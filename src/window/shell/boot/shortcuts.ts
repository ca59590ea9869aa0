import { useEffect } from 'react'
import { settingsStore } from '#core/settings/index.ts'
import { currentBindings, formatShortcut, matchesShortcut, SHORTCUTS, type ShortcutId } from '#shared/settings/index.ts'

const mac = navigator.platform.startsWith('Mac')
const byId = new Map(SHORTCUTS.map((shortcut) => [shortcut.id, shortcut]))

/** The keys of a command as the user set them, as `Ctrl+N`. */
export const useKeysOf = (id: ShortcutId): string =>
  settingsStore((state) => formatShortcut(currentBindings(byId.get(id)!, state.settings)[0], mac))

export type Commands = Partial<Record<ShortcutId, () => void>>

/** Runs commands by their keys, anywhere in the window. */
export function useShortcuts(commands: Commands) {
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      if (event.isComposing || event.key === 'Control' || event.key === 'Shift') return
      // A dialog has the keys to itself.
      if (event.target instanceof Element && event.target.closest('.veil')) return
      const { settings } = settingsStore.getState()
      for (const [id, run] of Object.entries(commands)) {
        const bindings = currentBindings(byId.get(id as ShortcutId)!, settings)
        if (!bindings.some((binding) => binding && matchesShortcut(event, binding, mac))) continue
        event.preventDefault()
        event.stopPropagation()
        run()
        return
      }
    }
    addEventListener('keydown', press, true)
    return () => removeEventListener('keydown', press, true)
  }, [commands])
}
