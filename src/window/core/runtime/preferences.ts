import { getRuntimeAdapters } from './adapters.ts'
import { findAppBridge } from './bridge.ts'
import type { RuntimeDatabase } from './database.ts'

/** Key-value strings of this installation, stored in the index database. */
export const createPreferences = (db: RuntimeDatabase) => ({
  async index<Key extends string>(keys: readonly Key[]): Promise<Record<Key, string | null>> {
    const values = Object.fromEntries(keys.map((key) => [key, null])) as Record<Key, string | null>
    if (!keys.length) return values
    const sql = `SELECT key, value FROM preferences WHERE key IN (${keys.map(() => '?').join(',')})`
    for (const { key, value } of await db.query<{ key: Key; value: string | null }>(sql, [...keys])) values[key] = value
    return values
  },
  async show(key: string): Promise<string | null> {
    const [row] = await db.query<{ value: string | null }>('SELECT value FROM preferences WHERE key = ?', [key])
    return row?.value ?? null
  },
  async update(key: string, value: string | null): Promise<true> {
    const storeVaultPath = key === 'vaultPath' && value ? findAppBridge()?.storeVaultPath : undefined
    if (storeVaultPath) await storeVaultPath(value!)
    else await db.run('INSERT OR REPLACE INTO preferences (key, value) VALUES (?, ?)', [key, value])
    return true
  },
})

const preferences = () => createPreferences(getRuntimeAdapters().db)

export const loadPreference = (key: string): Promise<string | null> => preferences().show(key)

export async function persistPreference(key: string, value: string): Promise<void> {
  await preferences().update(key, value)
}
