import { isDeepStrictEqual } from 'node:util'
import { SECRET_SETTING_KEYS, type StoredSettings } from '#shared/settings'
import type { SettingsStore } from './settings-store.ts'

/** Preference of the index database that holds the settings as the other devices know them, or shall. */
export const SYNCED_SETTINGS_KEY = '_sync.settings'

export type SettingsSealing = Pick<SettingsStore, 'portableSettingsSnapshot' | 'sealSecret'>

/** The text to store: the database is no place for a secret in the clear. */
export function serializeSyncedSettings(
  { sealSecret }: Pick<SettingsSealing, 'sealSecret'>,
  portable: Readonly<StoredSettings>,
  updatedAt: number,
): string {
  const record: StoredSettings = { ...portable, _updatedAt: updatedAt }
  for (const key of SECRET_SETTING_KEYS) {
    const secret = record[key]
    if (typeof secret !== 'string' || !secret) continue
    const sealed = sealSecret(secret)
    if (sealed === undefined) delete record[key]
    else record[key] = sealed
  }
  return JSON.stringify(record)
}

export interface SyncedSettings {
  /** Secrets unsealed. */
  settings: StoredSettings
  updatedAt: number
}

/** Null when nothing is stored, or nothing that can be read. */
export function parseSyncedSettings(
  { portableSettingsSnapshot }: Pick<SettingsSealing, 'portableSettingsSnapshot'>,
  stored: string | null,
): SyncedSettings | null {
  try {
    const record: unknown = JSON.parse(stored ?? '')
    if (typeof record !== 'object' || record === null || Array.isArray(record)) return null
    const { _updatedAt, ...settings } = record as StoredSettings
    return {
      settings: portableSettingsSnapshot(settings),
      updatedAt: typeof _updatedAt === 'number' ? _updatedAt : 0,
    }
  } catch {
    return null
  }
}

/** Compares the settings as they are after a conversion to JSON and back. */
export const sameSettings = (a: Readonly<StoredSettings>, b: Readonly<StoredSettings>): boolean =>
  isDeepStrictEqual(JSON.parse(JSON.stringify(a)), JSON.parse(JSON.stringify(b)))
