import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { listVault } from './list-vault.ts'

/** Makes this thread's disk slow, but not that of the threads that help it. */
const looks = vi.hoisted(() => ({ count: 0 }))
vi.mock(import('node:fs'), async (original) => {
  const fs = await original()
  const statSync = ((...given: Parameters<typeof fs.statSync>) => {
    looks.count++
    for (const end = performance.now() + 5; performance.now() < end;);
    return fs.statSync(...given)
  }) as typeof fs.statSync
  return { ...fs, statSync }
})

test('on a slow disk several threads look at the files, and each folder still comes right before its contents', async () => {
  const vault = tempFolder()
  const expected: string[] = []
  for (const folder of ['a', 'a/inner', 'b', 'c']) {
    mkdirSync(join(vault, folder))
    expected.push(folder)
  }
  for (const folder of ['a', 'a/inner', 'b', 'c'])
    for (let at = 10; at < 40; at++) {
      writeFileSync(join(vault, folder, `${at}.md`), '')
      expected.push(`${folder}/${at}.md`)
    }
  const listed: string[] = []
  await listVault(vault, [], ({ paths }) => listed.push(...paths.map((path) => path.slice(vault.length + 1))))
  expect(listed.toSorted()).toEqual(expected.toSorted())
  for (const [at, path] of listed.entries()) {
    const folder = path.slice(0, Math.max(0, path.lastIndexOf('/')))
    const before = listed.slice(at - 1, at)[0] ?? ''
    // Between two entries of a folder stands at most what lies in an inner one.
    if (folder) expect(before === folder || before.startsWith(`${folder}/`)).toBe(true)
  }
  expect(looks.count).toBeLessThan(expected.length / 2)
})
