import { expect, test, vi } from 'vitest'
import { errorWithCode } from '#shared/result.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { followFolder } from './follow-folder.ts'

const disk = vi.hoisted(() => ({ error: '' }))
vi.mock(import('node:fs/promises'), async (original) => {
  const fs = await original()
  const failing = <Call extends (...given: never[]) => Promise<unknown>>(call: Call) =>
    ((...given: Parameters<Call>) =>
      disk.error ? Promise.reject(errorWithCode(disk.error, disk.error)) : call(...given)) as Call
  return { ...fs, readdir: failing(fs.readdir), stat: failing(fs.stat) }
})

test.each([
  ['EIO', 'disk failing'],
  ['EACCES', 'no permission'],
  ['ENOTCONN', 'disk away'],
  ['ENOENT', 'missing'],
])('a folder whose disk answers with %s is followed by what is wrong', async (error, trouble) => {
  disk.error = ''
  const onMissing = vi.fn()
  const { isThere, close } = followFolder(tempFolder(), { onLost() {}, onMissing, onReturned() {} })
  expect(await isThere()).toBe(true)
  disk.error = error
  await vi.waitFor(() => expect(onMissing.mock.calls).toEqual([[trouble]]))
  close()
})
