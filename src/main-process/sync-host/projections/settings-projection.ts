import { isDeepStrictEqual } from 'node:util'
import { isValidSettingValue, PORTABLE_SETTINGS_KEYS, type StoredSettings } from '#shared/settings/index.ts'
import type { RecordRow } from '#shared/sync/projections.ts'
import type { Scope } from '../../database/index.ts'
import type { SettingsStore } from '../../settings/settings-store.ts'
import { recordRowDigest, refuse, type RecordDigests, type RecordProjection } from './record-projection.ts'

const KEY = 'portable'

const requireKey = (key: string) => key === KEY || refuse('invalid-projection-command')

function valueOf(settings: Readonly<StoredSettings>, key: string): unknown {
  const value = settings[key]
  return value !== undefined && isValidSettingValue(key, value) ? value : null
}

/** A setting that isn't stored, or holds nonsense, is null; all others are JSON. */
const rowOf = (settings: Readonly<StoredSettings>): RecordRow =>
  Object.fromEntries(
    PORTABLE_SETTINGS_KEYS.map((key) => {
      const value = valueOf(settings, key)
      return [key, value === null ? null : JSON.stringify(value)]
    }),
  )

/** What differs, and can be used here. A device with a later version may send what this one doesn't understand. */
function usableChanges(settings: Readonly<StoredSettings>, row: RecordRow): StoredSettings {
  const changes: StoredSettings = {}
  for (const [key, text] of Object.entries(row)) {
    let value: unknown
    try {
      value = text === null ? null : JSON.parse(String(text))
    } catch {
      continue
    }
    const isUsable = value === null ? text === null : isValidSettingValue(key, value)
    if (isUsable && !isDeepStrictEqual(value, valueOf(settings, key))) changes[key] = value
  }
  return changes
}

/** The portable settings, as one record. */
export function createSettingsProjection(
  db: Scope,
  digests: RecordDigests,
  store: Pick<SettingsStore, 'readSettingsFile' | 'writePortableSettings'>,
): RecordProjection {
  const readKnown = () => digests.read(db, 'settings', KEY)

  return {
    async changes(limit) {
      if (!Number.isSafeInteger(limit) || limit < 1) refuse('invalid-projection-limit')
      const row = rowOf(store.readSettingsFile())
      const digest = recordRowDigest(row)
      const known = await readKnown()
      if (known === digest) return []
      return [{ kind: 'settings', key: KEY, row, digest, ...(known === undefined && { initial: true as const }) }]
    },

    async observed(key, digest) {
      requireKey(key)
      await digests.write(db, 'settings', KEY, digest)
    },

    async apply(key, row) {
      requireKey(key)
      const isPortable = (name: string) => (PORTABLE_SETTINGS_KEYS as readonly string[]).includes(name)
      if (row && !Object.keys(row).every(isPortable)) refuse('invalid-projection-row')
      const known = await readKnown()
      // Nothing is awaited from here to the write, which a window's own save could slip into.
      const settings = store.readSettingsFile()
      if (known !== undefined && known !== recordRowDigest(rowOf(settings))) return 'local_changed'
      const changes = row ? usableChanges(settings, row) : {}
      if (Object.keys(changes).length > 0) await store.writePortableSettings(changes)
      await digests.write(db, 'settings', KEY, recordRowDigest(rowOf({ ...settings, ...changes })))
      return 'applied'
    },
  }
}
