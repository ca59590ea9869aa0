import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createLockedFileApi } from '../vault/files/index.ts'
import { createProtectionSessions } from '../vault/protection/index.ts'
import { registerTaskMutationHandler, type TaskMutation } from './task-mutation.ts'

let vault: string
beforeEach(async () => void (vault = await mkdtemp(join(tmpdir(), 'yorv-tasks-'))))
afterEach(() => rm(vault, { recursive: true }))

/** The handler with the files and protection of the running program. */
function mutate(request: Partial<TaskMutation>): Promise<unknown> {
  let handler: ((page: object, request: object) => Promise<unknown>) | undefined
  const channels = { handle: (_name: string, handle: typeof handler) => (handler = handle) }
  const protection = createProtectionSessions(createLockedFileApi(), () => vault)
  registerTaskMutationHandler({ channels, getVaultPath: () => vault, protection } as never)
  const page = { alive: true, onGone: () => () => {} }
  return handler!(page, { kind: 'replace', ...request }).catch((error: Error) => error.message)
}

test('a note is replaced only while it holds what was seen, and stays free for others', async () => {
  const path = join(vault, 'a.md')
  await writeFile(path, 'old')
  expect(await mutate({ path, expected: 'other', content: 'new' })).toEqual({ written: false, current: 'old' })
  expect(await mutate({ path, expected: 'old', content: 'new' })).toEqual({ written: true })
  expect(await createLockedFileApi().readFile(path)).toBe('new')
  expect(await mutate({ path: 'b.md', expected: null, content: 'x' })).toEqual({ written: true })
  expect(await readFile(join(vault, 'b.md'), 'utf8')).toBe('x')
})

test('nothing is written in the clear inside a protected folder', async () => {
  await mkdir(join(vault, 'Private'))
  await writeFile(join(vault, 'Private/folder.yorv-keys'), '{}')
  const answer = await mutate({ path: 'Private/a.md', expected: null, content: 'x' })
  expect(answer).toBe('This file is locked and cannot be written.')
})
