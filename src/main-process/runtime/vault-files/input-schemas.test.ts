import { expect, test } from 'vitest'
import type { z } from 'zod'
import * as schemas from './input-schemas.ts'

test.each<[boolean, string, z.ZodType, unknown]>([
  [true, 'a name with dots', schemas.renameFileSchema, { oldPath: 'a', newName: 'v1.2..md' }],
  [false, 'the folder above', schemas.renameFileSchema, { oldPath: 'a', newName: '..' }],
  [false, 'a slash', schemas.renameFileSchema, { oldPath: 'a', newName: 'b/c' }],
  [false, 'a backslash', schemas.renameFileSchema, { oldPath: 'a', newName: 'b\\c' }],
  [false, 'a tab', schemas.renameFileSchema, { oldPath: 'a', newName: 'b\tc' }],
])('%s: %s', (accepted, _what, schema, value) => {
  expect(schema.safeParse(value).success).toBe(accepted)
})
