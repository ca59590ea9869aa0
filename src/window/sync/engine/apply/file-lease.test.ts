import { expect, test, vi } from 'vitest'
import type { FileApi } from '#shared/files/index.ts'
import { FileLease } from './file-lease.ts'

function openLease(closeFails = false) {
  const files = { exists: async () => true } as unknown as FileApi
  const close = vi.fn(async () => {
    if (closeFails) throw new Error('lost')
  })
  const open = vi.fn(async () => ({ fs: files, exclusive: async (work) => work(files), close }) as FileHandle)
  return { lease: new FileLease({ open, current: () => {} }), open, close }
}
type FileHandle = Awaited<ReturnType<ConstructorParameters<typeof FileLease>[0]['open']>>

test('jobs share one handle; closing waits for them and ends their file calls', async () => {
  const { lease, open, close } = openLease()
  let goOn = () => {}
  const first = lease.run(async (files) => {
    await new Promise<void>((resolve) => (goOn = resolve))
    return files.exists('/vault/a')
  })
  expect(await lease.run((files) => files.exists('/vault/b'))).toBe(true)
  expect(open).toHaveBeenCalledTimes(1)

  const closed = vi.fn()
  const closing = lease.close().then(closed)
  await expect(lease.run(() => 1)).rejects.toThrow('Sync account: file-session-closed')
  expect(closed).not.toHaveBeenCalled()
  goOn()
  await expect(first).rejects.toThrow('Sync account: file-work-revoked')
  await closing
  expect(close).toHaveBeenCalledTimes(1)
})

test('a handle that opens too late, or cannot be closed, is not forgotten', async () => {
  const { lease, close } = openLease(true)
  const opening = lease.acquire()
  const closing = lease.close()
  await expect(opening).rejects.toThrow('Sync account: native-file-close-failed')
  await expect(closing).rejects.toThrow('Sync account: native-file-close-failed')
  expect(close).toHaveBeenCalledTimes(1)
})
