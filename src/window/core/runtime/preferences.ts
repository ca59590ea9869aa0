import { getRuntime } from './runtime-context.ts'

/** Small texts that belong to this installation, kept in the index database. */
export const loadPreference = (key: string): Promise<string | null> => getRuntime().preferences.show(key)

export const loadPreferences = <Key extends string>(keys: readonly Key[]): Promise<Record<Key, string | null>> =>
  getRuntime().preferences.index(keys)

export async function persistPreference(key: string, value: string): Promise<void> {
  await getRuntime().preferences.update(key, value)
}
