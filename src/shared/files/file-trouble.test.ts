import { expect, test } from 'vitest'
import { readableError } from './file-trouble.ts'

const thrown = (message: string, fields: object) => Object.assign(new Error(message), fields)

test.each([
  [
    'a quota',
    thrown('Unknown system error -122: Unknown system error -122, write', { errno: -122 }),
    'The disk is full',
  ],
  ['a call', thrown("EIO: i/o error, open '/v/a.md'", { code: 'EIO' }), 'The disk reports an error'],
  ['a sentence', thrown("Not saved: EACCES: permission denied, open '/v'", {}), 'Not saved: permission denied'],
])('users read no system calls: %s', (_name, error, expected) => {
  expect(readableError(error)).toBe(expected)
})
