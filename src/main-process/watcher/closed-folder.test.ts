import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { type ListedPiece, listVault } from '../indexing/list-vault.ts'
import { TreeWatcher } from './tree-watcher.ts'

// Tests may run as root, whom no folder is closed to.
const access = vi.hoisted(() => ({ isDenied: true }))
vi.mock(import('node:fs'), async (original) => {
  const fs = await original()
  const guarded = <Call extends (...given: never[]) => unknown>(call: Call) =>
    ((...given: Parameters<Call>) => {
      if (access.isDenied && basename(String(given[0])) === 'Closed')
        throw Object.assign(new Error('EACCES: permission denied'), { code: 'EACCES' })
      return call(...given)
    }) as Call
  return { ...fs, readdirSync: guarded(fs.readdirSync), watch: guarded(fs.watch) }
})

let watcher: TreeWatcher
afterEach(() => watcher.close())

test('a folder that may not be read hides no other, and is heard of once it may', async () => {
  const vault = tempFolder()
  for (const name of ['Closed', 'Open']) {
    mkdirSync(join(vault, name))
    writeFileSync(join(vault, name, 'a.md'), '')
  }
  const listed: string[] = []
  await listVault(vault, [], ({ paths }: ListedPiece) => listed.push(...paths))
  expect(listed.map((path) => path.slice(vault.length + 1)).sort()).toEqual(['Closed', 'Open', 'Open/a.md'])

  const events: string[] = []
  const onError = vi.fn()
  watcher = new TreeWatcher(vault, {
    depth: 9,
    isIgnored: () => false,
    isUnlisted: () => false,
    settleMs: 10,
    hasRoom: () => true,
    onEvent: (path, hint) => events.push(`${hint} ${path.slice(vault.length + 1)}`),
    onRootLost: onError,
    onError,
  })
  await watcher.start()
  writeFileSync(join(vault, 'Open/b.md'), '')
  await vi.waitFor(() => expect(events).toContain('add Open/b.md'))

  access.isDenied = false
  chmodSync(join(vault, 'Closed'), 0o755)
  await vi.waitFor(() => expect(events).toContain('add Closed/a.md'))
  expect(onError).not.toHaveBeenCalled()
})
