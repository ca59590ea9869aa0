import { expect, test } from 'vitest'
import type { z } from 'zod'
import * as schemas from './input-schemas.ts'

test.each<[boolean, string, z.ZodType, unknown]>([
  [
    false,
    'a language of 9 characters',
    schemas.whisperTranscribeSchema,
    { wavBytes: new Uint8Array(1), language: 'x'.repeat(9) },
  ],
  [false, 'text for bytes', schemas.whisperTranscribeSchema, { wavBytes: 'RIFF' }],
])('%s: %s', (accepted, _what, schema, value) => {
  expect(schema.safeParse(value).success).toBe(accepted)
})
