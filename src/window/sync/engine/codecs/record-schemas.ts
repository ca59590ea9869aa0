import { PORTABLE_SETTINGS_KEYS, SETTINGS_BY_KEY, type SettingKey } from '#shared/settings/index.ts'
import { isUuidV4 } from '#shared/sync/binding/index.ts'
import type { RecordKind } from '#shared/sync/projections.ts'

export type RecordValue = string | boolean | null

interface FieldSchema {
  /** A "json" field holds a JSON text; an "item" is the id of a synced file. */
  type: 'string' | 'json' | 'item' | 'boolean'
  maxBytes?: number
  nullable?: boolean
  /** With "min" the smaller text wins, otherwise the later one. */
  merge?: 'min'
  /** What null stands for. */
  fallback?: string
}

const text = (maxBytes: number): FieldSchema => ({ type: 'string', maxBytes })
const nullableText = (maxBytes: number): FieldSchema => ({ type: 'string', maxBytes, nullable: true })
const json = (maxBytes: number): FieldSchema => ({ type: 'json', maxBytes })
const deleted: FieldSchema = { type: 'boolean' }
const setting = (key: SettingKey): FieldSchema => ({
  ...json(8192),
  nullable: true,
  fallback: JSON.stringify(SETTINGS_BY_KEY.get(key)!.default),
})

const schemas: Record<RecordKind, Record<string, FieldSchema>> = {
  inbox_capture: {
    kind: text(64),
    source: text(64),
    raw_input: text(16_384),
    title: text(2048),
    subtitle: nullableText(2048),
    detail: nullableText(8192),
    description: nullableText(16_384),
    source_url: nullableText(4096),
    preview_json: json(16_384),
    actions_json: json(8192),
    object_json: json(16_384),
    metadata_json: json(8192),
    state: text(32),
    captured_at: { ...text(64), merge: 'min' },
    promoted_note_item: { type: 'item', maxBytes: 36, nullable: true },
    /** The note that quick capture made of the text. */
    note_item: { type: 'item', maxBytes: 36, nullable: true },
    deleted,
  },
  settings: {
    ...Object.fromEntries(PORTABLE_SETTINGS_KEYS.map((key) => [key, setting(key)])),
    deleted,
  },
}

export const isRecordKind = (kind: unknown): kind is RecordKind => kind === 'inbox_capture' || kind === 'settings'

/** The names come from other devices, so only the schema's own fields count. */
export const fieldSchema = (kind: RecordKind, name: string): FieldSchema | null =>
  Object.hasOwn(schemas[kind], name) ? schemas[kind][name]! : null

function isJson(value: string): boolean {
  try {
    JSON.parse(value)
    return true
  } catch {
    return false
  }
}

export function validateRecordValue(schema: FieldSchema, value: unknown): value is RecordValue {
  if (value === null) return schema.nullable === true
  if (schema.type === 'boolean') return typeof value === 'boolean'
  if (typeof value !== 'string' || new TextEncoder().encode(value).length > schema.maxBytes!) return false
  return schema.type === 'item' ? isUuidV4(value) : schema.type === 'string' || isJson(value)
}
