import { expect, test } from 'vitest'
import { syncErrorMessage } from './error-messages.ts'

test.each([
  ["EACCES: permission denied, open '/vault/Authors.md'", 'unknown'],
  ['Could not read /vault/Network storage/Cancel.md', 'unknown'],
  ['not authenticated', 'auth'],
  ['sync canceled', 'canceled'],
])('%s is told as %s, whatever the file is called', (message, code) => {
  expect(syncErrorMessage(new Error(message)).code).toBe(code)
})
