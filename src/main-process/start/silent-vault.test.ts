import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { DISK_AWAY, DISK_SILENT } from '#shared/notes/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createTestDisk } from '#tests/test-disk.ts'
import { answersAtAll, findInnerDisks, waitForSilentDisks } from '../vault/files/index.ts'
import { beginWatch } from '../watcher/open-watch.ts'
import { untilVaultAnswers } from './silent-vault.ts'

/** Stands for the threads of the disks. That of the share answers only later. */
const disk = vi.hoisted(() => ({ isSilent: true }))
vi.mock(import('../vault/files/mounts.ts'), async (original) => ({
  ...(await original()),
  diskOf: (path) => /.*\/share/.exec(path)?.[0] ?? '/',
  isOnNetwork: (path) => path.includes('/share'),
}))
vi.mock(import('#desktop/worker-jobs.ts'), async (original) => {
  const callJobs = () => ({
    async realPaths(paths: string[]) {
      if (paths[0]!.includes('/share')) await vi.waitUntil(() => !disk.isSilent, 20_000)
      return paths.map((path) => [path, path])
    },
  })
  return { ...(await original()), callJobs: callJobs as never }
})

test('requests for files of a silent disk wait until the program ends, and all others are answered', async () => {
  const waits = (request: string, vault = '/share/vault') => {
    const answer = untilVaultAnswers(request, vault)
    answer?.catch(() => {})
    return answer !== null
  }
  expect(await answersAtAll('/share/vault')).toBe(false)
  expect(await answersAtAll('/home')).toBe(true)
  expect(['runtime:notes:read', 'find-texts-of-gone-notes', 'scan-vault'].filter((name) => !waits(name))).toEqual([])
  const others = [
    'load-settings',
    'find-unsaved-text',
    'find-in-files',
    'runtime:db:query',
    'keep-unsaved-text',
    'runtime:store-vault-path',
    'window-close',
  ]
  expect(others.filter((name) => waits(name))).toEqual([])
  expect(waits('runtime:notes:read', '/home/other')).toBe(false)

  const waiting = untilVaultAnswers('runtime:notes:read', '/share/vault')
  waitForSilentDisks(false)
  // The window can then keep what it can't save.
  await expect(waiting).rejects.toMatchObject({ code: DISK_SILENT })
  await expect(untilVaultAnswers('runtime:notes:write', '/share/vault')).rejects.toMatchObject({ code: DISK_SILENT })

  // The user may keep the program open.
  waitForSilentDisks(true)
  const later = untilVaultAnswers('runtime:notes:read', '/share/vault')
  disk.isSilent = false
  await later
})

test('requests for files of a vault whose disk is taken out wait until it is back or the program ends', async () => {
  const [vault, disk] = [tempFolder(), createTestDisk()]
  const ask = () => untilVaultAnswers('runtime:notes:write', vault)
  disk.plugIn(vault)
  findInnerDisks(vault)
  expect(ask()).toBeNull()
  disk.unplug(vault)
  const isAnswered = vi.fn()
  const waiting = ask()!.then(isAnswered)
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(isAnswered).not.toHaveBeenCalled()
  disk.plugIn(vault)
  await waiting

  disk.unplug(vault)
  const last = ask()
  waitForSilentDisks(false)
  await expect(last).rejects.toMatchObject({ code: DISK_AWAY })
  waitForSilentDisks(true)
})

test('the folders of a vault are read only once a silent disk among them answers', async () => {
  const vault = tempFolder()
  const share = join(vault, 'share')
  mkdirSync(share)
  createTestDisk().plugIn(share)
  waitForSilentDisks(true)
  disk.isSilent = true
  const isOpen = vi.fn()
  const { opened, close } = beginWatch(vault, {
    excludedNames: [],
    settleMs: 0,
    observe() {},
    onReturned() {},
    tellError() {},
  })
  const opening = opened.then(isOpen)
  expect(await answersAtAll(share)).toBe(false)
  expect(isOpen).not.toHaveBeenCalled()
  disk.isSilent = false
  await opening
  close()
})
