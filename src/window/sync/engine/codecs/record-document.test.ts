import { expect, test } from 'vitest'
import {
  canonicalRecordJson,
  type FieldEntry,
  mergeRecords,
  nextRecord,
  type RecordDocument,
  recordRowValues,
  validateRecord,
} from './index.ts'

const capture = (fields: Record<string, FieldEntry>): RecordDocument => ({
  format: 'yorv-sync-record/1',
  kind: 'inbox_capture',
  key: 'capture-1',
  fields,
})

test('two devices merge to one record, field by field', () => {
  const mine = capture({
    title: { v: 'A', t: 5 },
    captured_at: { v: '2026-01-02', t: 9 },
    source: { v: 'a', t: 1 },
    subtitle: { v: null, t: 3 },
  })
  const theirs = capture({
    title: { v: 'B', t: 7 },
    captured_at: { v: '2026-01-01', t: 3 },
    source: { v: 'b', t: 1 },
  })
  const merged = mergeRecords(mine, theirs)!
  expect(merged.fields).toEqual({
    title: { v: 'B', t: 7 },
    captured_at: { v: '2026-01-01', t: 9 },
    source: { v: 'b', t: 1 },
    subtitle: { v: null, t: 3 },
  })
  expect(canonicalRecordJson(mergeRecords(theirs, mine)!)).toBe(canonicalRecordJson(merged))
})

test('a record follows its row, and its times never go back', () => {
  const first = nextRecord('inbox_capture', 'capture-1', null, { title: 'Milk', state: 'open' }, 100)!
  expect(first.fields.deleted).toEqual({ v: false, t: 0 })
  const edited = nextRecord('inbox_capture', 'capture-1', first, { title: 'Bread', state: 'open' }, 50)!
  expect(edited.fields).toMatchObject({ title: { v: 'Bread', t: 101 }, state: { t: 100 } })
  const deleted = nextRecord('inbox_capture', 'capture-1', edited, null, 60)!
  expect([recordRowValues(deleted), deleted.fields.deleted]).toEqual([null, { v: true, t: 102 }])
  expect(nextRecord('inbox_capture', 'capture-1', deleted, null, 900)).toBe(deleted)
  const again = nextRecord('inbox_capture', 'capture-1', deleted, { title: 'Bread', state: 'open' }, 61)!
  expect(again.fields).toMatchObject({ deleted: { v: false, t: 103 }, title: { t: 101 } })
  expect(nextRecord('inbox_capture', 'capture-1', null, null, 1)).toBeNull()
})

test.each([
  ['a name that no field can have', JSON.parse('{"__proto__":{"v":"x","t":1}}'), 'invalid-record-field'],
  ['a text that is too long', { title: { v: 'é'.repeat(1025), t: 1 } }, 'invalid-record-value'],
  ['broken JSON', { object_json: { v: '{', t: 1 } }, 'invalid-record-value'],
  ['a missing value', { title: { v: null, t: 1 } }, 'invalid-record-value'],
  ['a path in place of an item', { promoted_note_item: { v: '/a.md', t: 1 } }, 'invalid-record-value'],
  ['a time before 1970', { title: { v: 'x', t: -1 } }, 'invalid-record-value'],
  ['more in an entry', { title: { v: 'x', t: 1, by: 'me' } }, 'invalid-record-field'],
])('%s is refused', (_name, fields, code) => {
  expect(() => validateRecord(capture(fields))).toThrow(code)
})

test('what a later version has added is left out of the row, and kept in the record', () => {
  const later = { 'editor.hologram': { v: '{"depth":3}', t: 9 }, constructor: { v: ['x'] as never, t: 8 } }
  const sent = { ...nextRecord('settings', 'portable', null, { 'appearance.theme': '"dark"' }, 1)! }
  const received = validateRecord({ ...sent, fields: { ...sent.fields, ...later } })
  expect(recordRowValues(received)).toEqual({ 'appearance.theme': '"dark"' })
  const edited = nextRecord('settings', 'portable', received, { 'appearance.theme': '"light"' }, 20)!
  const merged = mergeRecords(edited, received)!
  expect(JSON.parse(canonicalRecordJson(merged))).toMatchObject({
    fields: { ...later, 'appearance.theme': { v: '"light"', t: 20 } },
  })
})

test('only portable settings are records', () => {
  const settings = (name: string) => nextRecord('settings', 'portable', null, { [name]: '"x"' }, 1)
  expect(settings('appearance.theme')).toBeTruthy()
  expect(() => settings('ai.openaiApiKey')).toThrow('unknown-record-field')
})

test('defaults that are merely stored do not win over what another device has chosen', () => {
  const next = (previous: RecordDocument | null, row: Record<string, string | null>, now: number) =>
    nextRecord('settings', 'portable', previous, row, now)
  const start = next(null, { 'appearance.theme': null, 'editor.fontSize': null }, 1)
  const chosen = next(start, { 'appearance.theme': '"light"', 'editor.fontSize': '16' }, 2)
  const other = next(start, { 'appearance.theme': '"dark"', 'editor.fontSize': '18' }, 3)
  expect(recordRowValues(mergeRecords(other, chosen)!)).toEqual({
    'appearance.theme': '"light"',
    'editor.fontSize': '18',
  })
})
