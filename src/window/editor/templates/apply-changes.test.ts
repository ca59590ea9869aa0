import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { notesController } from '#core/notes/index.ts'
import { createFakeBridge } from '#core/testing/fake-bridge.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { openIndexDatabase, type IndexDatabase } from '#main/database/index.ts'
import type { TemplateChanges } from '#workers/templates/messages.ts'
import { applyTemplateChanges } from './apply-changes.ts'

let index: IndexDatabase
let toasts: string[]

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'log').mockImplementation(() => {})
  toasts = []
  vi.spyOn(uiController, 'showToast').mockImplementation((message) => void toasts.push(message))
  index = openIndexDatabase(':memory:')
})
afterEach(() => {
  index.getDb().close()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

async function apply(changes: Partial<TemplateChanges>) {
  const notes = {
    'Plan.md': '---\nold: 1\n# mine\n---\nText',
    'Archive/Old.md': '',
    'Templates - Yorv/Call.md': '# {{title}}',
  }
  const fake = createFakeBridge({ vaultPath: '/v', notes, index })
  vi.stubGlobal('window', { appBridge: fake.bridge })
  appStore.setState({ ...appStore.getInitialState(), vaultPath: '/v' }, true)
  await notesController.refreshVault()
  const none = { cursorAppends: [], frontmatter: [], fileOps: [], newNotes: [] }
  const path = await applyTemplateChanges('/v/Plan.md', { ...none, ...changes })
  return { path, text: fake.files.get(path), files: [...fake.files.keys()] }
}

test('front matter is set and deleted, and all else in the note stays', async () => {
  const { text } = await apply({
    frontmatter: [
      { op: 'set', key: 'due-date', value: '2026-01-05' },
      { op: 'set', key: 'tags', value: ['a', 2] },
      { op: 'delete', key: 'old' },
    ],
  })
  expect(text).toBe('---\n# mine\ndue-date: 2026-01-05\ntags: ["a", 2]\n---\nText')
})

test.each([
  ['rename', 'Boat', '/v/Boat.md'],
  ['move', 'Archive', '/v/Archive/Plan.md'],
  ['move', '/New/Deep/Boat.md', '/v/New/Deep/Boat.md'],
  ['move', '/v/Archive/Boat', '/v/Archive/Boat.md'],
] as const)('%s to %s', async (op, target, moved) => {
  const { path, text } = await apply({ fileOps: [{ op, target }] })
  expect([path, text, toasts]).toEqual([moved, expect.stringContaining('Text'), []])
})

test.each([
  [{ fileOps: [{ op: 'move', target: '../Plan' }] }],
  [{ fileOps: [{ op: 'move', target: 'Archive/../../Plan' }] }],
  [{ fileOps: [{ op: 'move', target: '.git/hooks/Plan' }] }],
  [{ fileOps: [{ op: 'rename', target: 'Archive/Plan' }] }],
  [{ fileOps: [{ op: 'rename', target: '.Plan' }] }],
  [{ newNotes: [{ op: 'create_new', template: 'x', filename: 'x', folder: '/etc/../..', openNew: false }] }],
  [{ newNotes: [{ op: 'create_new', template: { path: '/v/../x.md', name: '', basename: '' }, openNew: false }] }],
  [{ frontmatter: [{ op: 'set', key: 'a: b\nc', value: 1 }] }],
] satisfies [Partial<TemplateChanges>][])('%j changes nothing and is told', async (changes) => {
  const { files, text } = await apply(changes)
  expect([files.length, text, toasts.length]).toEqual([3, '---\nold: 1\n# mine\n---\nText', 1])
})

test('new notes are made of a text, or of a template by its name', async () => {
  const { files } = await apply({
    newNotes: [
      { op: 'create_new', template: 'Call', filename: 'Ann', folder: 'Calls', openNew: false },
      { op: 'create_new', template: 'Call <% 1 %>', filename: 'Ben', folder: 'Calls', openNew: false },
    ],
  })
  expect([files.slice(3), toasts]).toEqual([['/v/Calls/Ann.md', '/v/Calls/Ben.md'], []])
  const texts = await Promise.all(files.slice(3).map(notesController.read))
  expect(texts).toEqual(['# Ann', 'Call <% 1 %>'])
})
