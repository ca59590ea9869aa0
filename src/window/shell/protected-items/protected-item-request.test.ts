import { expect, test } from 'vitest'
import type { protectedFilesService } from '#core/notes/index.ts'
import {
  findMissing,
  submitProtectedItem,
  type ProtectedItemInput,
  type ProtectedItemTarget,
} from './protected-item-request.ts'

const input: ProtectedItemInput = {
  method: 'password',
  password: 'long enough',
  confirmation: 'long enough',
  questions: [{ question: 'Who?', answer: 'me' }],
  answers: [],
}
const folder: ProtectedItemTarget = { mode: 'protect', path: '/v/Secret', isDirectory: true, info: null }

test.each<[Partial<ProtectedItemTarget>, Partial<ProtectedItemInput>, RegExp | null]>([
  [{}, {}, null],
  [{}, { password: 'short', confirmation: 'short' }, /8 characters/],
  [{}, { confirmation: 'long Enough' }, /differ/],
  [{}, { questions: [{ question: 'Who?', answer: '  ' }] }, null],
  [{}, { questions: [...input.questions, { question: 'Where?', answer: '' }] }, /both/],
  [{}, { questions: [{ question: ' ', answer: 'me' }] }, /both/],
  [{ mode: 'access' }, { password: 'x' }, null],
  [{ mode: 'remove' }, { method: 'recovery' }, /questions/],
  [{ mode: 'remove' }, { method: 'recovery', answers: ['one', ' '] }, /questions/],
  [{ mode: 'remove', note: '/v/Secret/a.md.yorv-lock' }, {}, /whole folder/],
  [{ mode: 'remove', note: '/v/Secret/a.md.yorv-lock' }, { isWholeFolder: true }, null],
])('%j with %j lacks %s', (target, changes, expected) => {
  const missing = findMissing({ ...folder, ...target }, { ...input, ...changes })
  expect(missing).toEqual(expected && expect.stringMatching(expected))
})

test('a success without an opened folder is told as a failure', async () => {
  const log: unknown[] = []
  let rootPath: string | undefined
  const service = {
    unlockWithPassword: async () => ({ success: true, rootPath, kind: 'folder', formatVersion: 1, converted: true }),
  } as unknown as typeof protectedFilesService
  const target: ProtectedItemTarget = {
    ...folder,
    mode: 'access',
    path: '/v/Secret/a.md.yorv-lock',
    isDirectory: false,
  }
  const callbacks = { onUnlocked: (...opened: unknown[]) => void log.push(opened) }
  const submit = () => submitProtectedItem(target, input, callbacks, service, (name) => (log.push(name), true))
  expect([await submit(), log]).toEqual(['Could not complete this action.', []])
  rootPath = '/v/Secret'
  expect([await submit(), log]).toEqual([
    null,
    ['protected_item_unlocked', 'protected_item_converted', ['/v/Secret', 'folder']],
  ])
})
