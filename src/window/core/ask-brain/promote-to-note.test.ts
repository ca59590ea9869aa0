import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openIndexDatabase } from '#main/database/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { createFsDriver } from '../runtime/files.ts'
import { createFakeBridge } from '../testing/fake-bridge.ts'
import { createAskBrainController } from './ask-brain-controller.ts'

const index = openIndexDatabase(':memory:')
const sql = index.getDb()
const db = {
  query: async (text: string, params: unknown[] = []) => sql.prepare(text).all(...params),
  run: async (text: string, params: unknown[] = []) => sql.prepare(text).run(...params),
} as unknown as RuntimeDatabase
const brain = createAskBrainController({ db, fs: createFsDriver() })
let files: Map<string, string>
beforeEach(() => {
  const fake = createFakeBridge({ vaultPath: '/v', notes: {} })
  files = fake.files
  vi.stubGlobal('window', { appBridge: fake.bridge })
})
afterEach(() => void vi.unstubAllGlobals())

test('a chat becomes a note with its sources, and goes with all it said', async () => {
  const { id } = await brain.createChat('Beds: what/when?')
  expect(await brain.promoteChat(id, '/v')).toEqual({ success: false, error: 'No messages in chat' })
  await brain.addMessage(id, { role: 'user', content: 'What comes first?\n```' })
  const sources = [{ title: 'Plan', path: '/v/Plan.md', snippet: '' }]
  await brain.addMessage(id, { role: 'assistant', content: 'Beans [S1]\n~~~~\n~~~', sources })
  await brain.addMessage(id, { role: 'assistant', content: 'Peas ![](https://other.example/1)\n```js', cut: 'Full.' })
  files.set('/v/Beds whatwhen.md', 'mine')
  expect(await brain.promoteChat(id, '/v')).toEqual({ success: true, path: '/v/Beds whatwhen 1.md' })
  expect(files.get('/v/Beds whatwhen.md')).toBe('mine')
  expect(files.get('/v/Beds whatwhen 1.md')!.split('\n---\n').slice(1)).toEqual([
    '\n## Question\n\nWhat comes first?\n```\n```\n',
    '\n\n## Answer\n\nBeans [S1]\n~~~~\n~~~\n~~~~\n\n**Sources:**\n- [[Plan]]\n',
    '\n\n## Answer\n\nPeas <https://other.example/1>\n```js\n```\n\n*This answer was cut off: Full.*\n',
    '',
  ])
  expect(await brain.deleteCurrentChat(id)).toMatchObject({ deleted: true, chats: [] })
  expect(sql.prepare('SELECT count(*) FROM ask_brain_messages').pluck().get()).toBe(0)
  expect(await brain.promoteChat(id, '/v')).toEqual({ success: false, error: 'Chat not found' })
})

test.each([
  ['## The plan\nBeans', 'The plan'],
  ['\nBeans', 'Ask Brain Response'],
  ['**Beans** first [S1][S12], then peas', 'Beans first, then peas'],
  ['.hidden?', 'hidden'],
  ['Beans first.', 'Beans first'],
  [`${'a'.repeat(49)}😀b`, 'a'.repeat(49)],
])('the answer %j becomes a note named %j', async (answer, name) => {
  expect(await brain.promoteMessage(answer, '/v')).toEqual({ success: true, path: `/v/${name}.md` })
  const text = files.get(`/v/${name}.md`)!
  expect([text.startsWith(`# ${name}\n`), text.endsWith(`\n---\n\n${answer}`)]).toEqual([true, true])
})

test('no picture of an answer is asked for when it becomes a note', async () => {
  await brain.promoteMessage('Beans ![now](https://other.example/1)', '/v')
  expect([...files.values()].join()).toContain('\nBeans [now](https://other.example/1)')
})
