import { afterEach, expect, test, vi } from 'vitest'
import { notesController } from '#core/notes/index.ts'
import { createFakeBridge } from '#core/testing/fake-bridge.ts'
import { appStore } from '#core/workspace/index.ts'
import { serveTemplateHostRequest } from './host-requests.ts'
import { vaultForScripts } from './vault-for-scripts.ts'

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['Old', 'Archive/Old.md'],
  ['archive/old.md', null],
  ['Archive/Old', 'Archive/Old.md'],
  ['/v/Archive/Old.md', 'Archive/Old.md'],
  ['[[Old]]', 'Archive/Old.md'],
  ['Missing', null],
  ['Archive', null],
  ['Diary', null],
  ['/v/Diary.md.yorv-lock', null],
])('a script that looks for %j finds %s', async (wanted, found) => {
  const notes = { 'Archive/Old.md': 'old', 'Diary.md.yorv-lock': 'secret' }
  vi.stubGlobal('window', { appBridge: createFakeBridge({ vaultPath: '/v', notes }).bridge })
  appStore.setState({ ...appStore.getInitialState(), vaultPath: '/v' }, true)
  await notesController.refreshVault()
  const context = { activeNotePath: null, activeNoteTitle: null, activeNoteContent: null, selection: '', settings: {} }
  const nothing = { cursors: [], cursorAppends: [], frontmatter: [], fileOps: [], newNotes: [], logs: [] }
  const include = async (output: string) => ({ output, ...nothing })
  const ask = async (op: 'file_exists' | 'file_find_tfile' | 'include') => {
    const request = { type: 'host_request', id: 1, op, payload: wanted } as const
    const served = await serveTemplateHostRequest(
      request,
      { ...context, ...vaultForScripts(), vaultPath: '/v' },
      include,
    )
    return served.answer.value
  }
  expect([await ask('file_exists'), await ask('file_find_tfile'), await ask('include')]).toEqual([
    found !== null,
    found && { path: `/v/${found}`, basename: 'Old', name: 'Old.md' },
    { output: found ? 'old' : '' },
  ])
})
