import { expect, test } from 'vitest'
import type { z } from 'zod'
import * as schemas from './input-schemas.ts'

const binding = { localPath: '/v', remoteVaultId: 'r' }
const quota = { plan: 'free', used: 1, limit: null }

test.each<[boolean, string, z.ZodType, unknown]>([
  [true, 'a quota', schemas.quotaSnapshotSchema, { ...binding, quota }],
  [false, 'a quota with more in it', schemas.quotaSnapshotSchema, { ...binding, quota: { ...quota, more: 1 } }],
  [false, 'a user id of 201 characters', schemas.deleteAccountSchema, { expectedUserId: 'x'.repeat(201) }],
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

test('keys arrive as byte arrays, without unknown fields', () => {
  const credentials = { vaultKey: new ArrayBuffer(2), sessionToken: 't', workerUrl: 'https://sync.example' }
  expect(schemas.syncCredentialsSchema.parse({ ...credentials, more: 1 })).toEqual({
    ...credentials,
    vaultKey: new Uint8Array(2),
  })
})
