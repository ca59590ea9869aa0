import type { Connection } from '../types.ts'

export type PreferencesRepository = ReturnType<typeof createPreferencesRepository>

export function createPreferencesRepository(connection: Connection) {
  const setPrefStmt = connection.prepare<[string, string]>(
    'INSERT OR REPLACE INTO preferences (key, value) VALUES (?, ?)',
  )
  const find = connection.prepare<[string], string | null>('SELECT value FROM preferences WHERE key = ?').pluck()
  const findAll = connection.prepare<[string], { key: string; value: string | null }>(
    'SELECT key, value FROM preferences WHERE key IN (SELECT value FROM json_each(?))',
  )

  return {
    /** For other repositories that store a preference inside their own transaction. */
    setPrefStmt,
    setPreference: (key: string, value: string): void => void setPrefStmt.run(key, value),
    getPreference: (key: string): string | null => find.get(key) ?? null,
    getPreferences(keys: readonly string[]): Record<string, string | null> {
      const values: Record<string, string | null> = Object.fromEntries(keys.map((key) => [key, null]))
      if (keys.length > 0) for (const { key, value } of findAll.all(JSON.stringify(keys))) values[key] = value
      return values
    },
  }
}
