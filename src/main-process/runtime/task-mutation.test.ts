import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { TaskMutation, TaskMutationAnswer } from '#shared/tasks/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { withLockedFileAccess } from '../vault/files/index.ts'
import { connectNoteTexts } from '../vault/note-texts/index.ts'
import type { Context } from './context.ts'
import { registerTaskMutationHandler } from './task-mutation.ts'

let vault: string
let openVault: string | null
let page: { alive: boolean }
let handle: (page: object, mutation: unknown) => Promise<TaskMutationAnswer>

const mutate = (changes: Partial<TaskMutation> = {}) =>
  handle(page, { kind: 'replace', path: 'a.md', expected: '- [ ] a\r\n', content: '- [x] a\r\n', ...changes })
const text = (name = 'a.md') => readFileSync(join(vault, name), 'utf8')

beforeEach(() => {
  openVault = vault = tempFolder()
  page = { alive: true }
  writeFileSync(join(vault, 'a.md'), '- [ ] a\r\n')
  registerTaskMutationHandler({
    channels: { handle: (_name: string, given: typeof handle) => (handle = async (...args) => given(...args)) },
    getVaultPath: () => openVault,
  } as unknown as Context)
  const hooksOver = () => ({
    readProtectedBytes: async (path: string) => ({ handled: path.endsWith('.yorv-lock') }),
    writeProtectedFile: async () => ({ handled: false }),
  })
  connectNoteTexts({ getVaultPath: () => openVault, protection: { hooksOver }, noteChanged() {} } as never)
})

test('a note is replaced only while it holds the text that the window has read', async () => {
  expect(await mutate()).toMatchObject({ written: true })
  expect(await mutate()).toEqual({ written: false, current: '- [x] a\r\n' })
  expect(await mutate({ expected: null })).toEqual({ written: false, current: '- [x] a\r\n' })
  expect(await mutate({ path: join(vault, 'b.md') })).toEqual({ written: false, current: null })
  expect(await mutate({ path: 'New\\b.markdown', expected: null, content: 'new' })).toMatchObject({ written: true })
  expect([text(), text('New/b.markdown')]).toEqual(['- [x] a\r\n', 'new'])
})

const size = 10 * 1024 * 1024
test.each<[string, Partial<TaskMutation> | null, string]>([
  ['no mutation', { kind: 'delete' as 'replace' }, 'Invalid task mutation.'],
  ['a text that is none', { expected: undefined }, 'Invalid task mutation.'],
  ['no path', { path: '' }, 'Invalid task note path.'],
  ['a path of two lines', { path: 'a\n.md' }, 'Invalid task note path.'],
  ['a way out of the vault', { path: 'b/../../a.md' }, 'This task belongs to a different vault.'],
  ['another folder', { path: '/elsewhere/a.md' }, 'This task belongs to a different vault.'],
  ['another kind of file', { path: 'a.txt' }, 'Tasks live only in Markdown notes.'],
  ['too long a text', { content: `${'é'.repeat(size / 2)}.` }, 'This task edit exceeds the supported note size.'],
  ['a locked note', { path: 'b.md.yorv-lock' }, 'This file is locked. Unlock it to change its tasks.'],
  ['a closed vault', null, 'Open this task’s vault before changing it.'],
])('refuses %s', async (_what, changes, message) => {
  writeFileSync(join(vault, 'b.md.yorv-lock'), '')
  if (!changes) openVault = null
  await expect(mutate(changes ?? {})).rejects.toThrow(message)
  expect(text()).toBe('- [ ] a\r\n')
})

test.each([
  ['the window has left', () => (page.alive = false)],
  ['another vault is open', () => (openVault = '/other')],
])('writes nothing when %s by the time that it could', async (_what, interrupt) => {
  let endWork = () => {}
  const work = new Promise<void>((resolve) => (endWork = resolve))
  void withLockedFileAccess([vault], () => work)
  const mutation = mutate()
  interrupt()
  endWork()
  await expect(mutation).rejects.toThrow('Task edit was interrupted. Please retry.')
  expect(text()).toBe('- [ ] a\r\n')
})
