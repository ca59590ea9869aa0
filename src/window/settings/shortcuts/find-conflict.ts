import { findDuplicateBindings, SHORTCUTS } from '#shared/settings/index.ts'

/**
 * The title of the first other shortcut that the binding already triggers, as the settings are stored now. Of those that
 * share a binding the first one works, so unless the binding is `isNew` it has no conflict.
 */
export function findConflict(
  settingKey: string,
  binding: string,
  settings: Readonly<Record<string, unknown>>,
  isNew: boolean,
): string | null {
  const bindings = Object.fromEntries(
    SHORTCUTS.map(({ id, defaultBinding }) => [
      id,
      id === settingKey ? binding : String(settings[id] ?? defaultBinding),
    ]),
  )
  const sharing = findDuplicateBindings(bindings).get(binding.toLowerCase()) ?? []
  const other = isNew ? sharing.find((id) => id !== settingKey) : sharing[0]
  if (!other || other === settingKey) return null
  return SHORTCUTS.find(({ id }) => id === other)?.title ?? other
}
