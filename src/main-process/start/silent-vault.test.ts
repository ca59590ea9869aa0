import { expect, test, vi } from 'vitest'
import { answersAtAll } from '../vault/files/index.ts'
import { untilVaultAnswers } from './silent-vault.ts'

/** Stands for the threads of the disks. That of the share answers only later. */
const disk = vi.hoisted(() => ({ isSilent: true }))
vi.mock(import('../vault/files/mounts.ts'), async (original) => ({
  ...(await original()),
  diskOf: (path) => (path.startsWith('/share') ? '/share' : '/'),
}))
vi.mock(import('#desktop/worker-jobs.ts'), async (original) => {
  const callJobs = () => ({
    async realPaths(paths: string[]) {
      if (paths[0]!.startsWith('/share')) await vi.waitUntil(() => !disk.isSilent, 20_000)
      return paths.map((path) => [path, path])
    },
  })
  return { ...(await original()), callJobs: callJobs as never }
})

test('while the vault’s disk is silent, requests for its files wait, and all others are answered', async () => {
  const waits = (request: string, vault = '/share/vault') => untilVaultAnswers(request, vault) !== undefined
  expect(await answersAtAll('/share/vault')).toBe(false)
  expect(await answersAtAll('/home')).toBe(true)
  expect(['runtime:notes:read', 'find-unsaved-text', 'scan-vault'].filter((name) => !waits(name))).toEqual([])
  const others = ['load-settings', 'runtime:db:query', 'keep-unsaved-text', 'runtime:store-vault-path', 'window-close']
  expect(others.filter((name) => waits(name))).toEqual([])
  expect(waits('runtime:notes:read', '/home/other')).toBe(false)

  const waiting = untilVaultAnswers('runtime:notes:read', '/share/vault')
  disk.isSilent = false
  await waiting
  expect(waits('runtime:notes:read')).toBe(false)
})
