import { afterEach, beforeEach, expect, type MockInstance, test, vi } from 'vitest'
import { z } from 'zod'
import { handleChecked, logIpcValidationRejection, nonEmptyStringSchema, parseIpcInput } from './check-input.ts'
import type { Page } from './types.ts'

let warn: MockInstance<typeof console.warn>
beforeEach(() => void (warn = vi.spyOn(console, 'warn').mockReturnValue()))
afterEach(() => warn.mockRestore())

const isPlain = (name: string) => !name.includes('/')
const renameSchema = z.object({
  oldPath: nonEmptyStringSchema,
  newName: z.string().refine(isPlain, 'newName must be a single safe path segment'),
})

test('a rejection is logged on one line without the input', () => {
  const { error } = renameSchema.safeParse({ newName: 'secret/plan' })
  logIpcValidationRejection('rename-file', error!)
  expect(() => parseIpcInput(nonEmptyStringSchema, '', 'cron-update-schedule')).toThrow(
    'Invalid input for cron-update-schedule',
  )
  expect(warn.mock.calls[0]).toEqual([
    '[ipc-validation] rejected rename-file: oldPath: Invalid input: expected string, received undefined; newName: newName must be a single safe path segment',
  ])
  expect(warn.mock.calls[1]?.[0]).toBe('[IPC] validation failed on cron-update-schedule:')
})

test('a handler gets several arguments as one checked record, and nothing that fails the check', () => {
  let rename: ((...args: unknown[]) => unknown) | undefined
  const handler = vi.fn(() => ({ success: true, newPath: 'b' }) as const)
  handleChecked(
    { handle: (_name, served) => (rename = served as typeof rename) },
    'rename-file',
    { schema: renameSchema, input: (oldPath, newName) => ({ oldPath, newName }) },
    handler,
  )
  const page = {} as Page
  expect(rename!(page, 'a', 'secret/plan')).toEqual({ success: false, error: 'invalid input' })
  expect(handler).not.toHaveBeenCalled()
  expect(rename!(page, 'a', 'b')).toEqual({ success: true, newPath: 'b' })
  expect(handler).toHaveBeenCalledWith(page, { oldPath: 'a', newName: 'b' })
})
