import { expect, test, vi } from 'vitest'
import type { z } from 'zod'
import * as schemas from './input-schemas.ts'
import { logIpcValidationRejection, parseIpcInput } from './parse-input.ts'

const binding = { localPath: '/v', remoteVaultId: 'r' }
const quota = { plan: 'free', used: 1, limit: null }
const range = (start: string, end: string) => ({ start, end, source: 'cache' })
const credentials = { vaultKey: new ArrayBuffer(2), sessionToken: 't', workerUrl: 'https://sync.example' }

test.each<[boolean, string, z.ZodType, unknown]>([
  [true, 'a name with dots', schemas.renameFileSchema, { oldPath: 'a', newName: 'v1.2..md' }],
  [false, 'the folder above', schemas.renameFileSchema, { oldPath: 'a', newName: '..' }],
  [false, 'a slash', schemas.renameFileSchema, { oldPath: 'a', newName: 'b/c' }],
  [false, 'a backslash', schemas.renameFileSchema, { oldPath: 'a', newName: 'b\\c' }],
  [false, 'a tab', schemas.renameFileSchema, { oldPath: 'a', newName: 'b\tc' }],
  [true, '42 days', schemas.calendarRangeSchema, range('2024-01-01', '2024-02-12')],
  [false, '43 days', schemas.calendarRangeSchema, range('2024-01-01', '2024-02-13')],
  [false, 'an end before the start', schemas.calendarRangeSchema, range('2024-01-02', '2024-01-01')],
  [false, 'a day that does not exist', schemas.calendarRangeSchema, range('2024-01-01', '2024-01-99')],
  [true, 'a quota', schemas.quotaSnapshotSchema, { ...binding, quota }],
  [false, 'a quota with more in it', schemas.quotaSnapshotSchema, { ...binding, quota: { ...quota, more: 1 } }],
  [false, 'a user id of 201 characters', schemas.deleteAccountSchema, { expectedUserId: 'x'.repeat(201) }],
  [
    false,
    'a language of 9 characters',
    schemas.whisperTranscribeSchema,
    { wavBytes: new Uint8Array(1), language: 'x'.repeat(9) },
  ],
  [false, 'text for bytes', schemas.whisperTranscribeSchema, { wavBytes: 'RIFF' }],
  [true, 'a discarded connection', schemas.recoverConnectionSchema, { action: 'discard', setupId: 's' }],
  [
    false,
    'a resumed connection without credentials',
    schemas.recoverConnectionSchema,
    { action: 'resume', setupId: 's' },
  ],
])('%s: %s', (accepted, _what, schema, value) => {
  expect(schema.safeParse(value).success).toBe(accepted)
})

test('bytes arrive as a byte array, and unknown fields only where they are wanted', () => {
  expect(schemas.syncCredentialsSchema.parse({ ...credentials, more: 1 })).toEqual({
    ...credentials,
    vaultKey: new Uint8Array(2),
  })
  const event = { eventKey: 'k', title: '', startAt: '', calendarId: '', accountEmail: '', colour: 'red' }
  expect(schemas.meetingNoteEventSchema.parse(event)).toEqual(event)
})

test('a rejection is logged on one line without the input', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const { error } = schemas.renameFileSchema.safeParse({ newName: 'secret/plan' })
  logIpcValidationRejection('rename-file', error!)
  expect(() => parseIpcInput(schemas.nonEmptyStringSchema, '', 'cron-update-schedule')).toThrow(
    'Invalid input for cron-update-schedule',
  )
  expect(warn.mock.calls[0]).toEqual([
    '[ipc-validation] rejected rename-file: oldPath: Invalid input: expected string, received undefined; newName: newName must be a single safe path segment',
  ])
  expect(warn.mock.calls[1]?.[0]).toBe('[IPC] validation failed on cron-update-schedule:')
  warn.mockRestore()
})
