import { expect, test } from 'vitest'
import {
  createAskBrainController,
  type AskBrainPort,
  type AskBrainResult,
  type AskBrainScope,
  type AskBrainStreamChunk,
  type AskBrainStreamEvent,
} from '#core/ask-brain/index.ts'
import type { RuntimeDatabase } from '#core/runtime/index.ts'
import { createConversation } from './conversation.ts'

const NOTES: AskBrainScope = { mode: 'notes', notePaths: ['/v/a.md'] }
const GLOBAL: AskBrainScope = { mode: 'global' }
const said = (answer: string): AskBrainResult => ({ answer, sources: [] })

function setUp() {
  const stored: string[] = []
  const rows: { id: number; role: string; content: string }[] = []
  const asked: {
    history: string[]
    answer(result: AskBrainResult): void
    tell(chunk: AskBrainStreamChunk): void
    id: string
  }[] = []
  const ended: string[] = []
  const listeners = new Set<(event: AskBrainStreamEvent) => void>()
  let chatId: string | null = null
  const db = {
    async query(sql: string) {
      if (sql.startsWith('SELECT * FROM ask_brain_messages')) return rows
      return sql.includes('WHERE id = ?') ? [{ id: chatId }] : []
    },
    async run(sql: string, [chat, role, text]: string[] = []) {
      if (sql.includes('ask_brain_messages')) {
        stored.push(`${chat === chatId ? 'this chat' : 'another'}: ${text}`)
        rows.push({ id: stored.length, role: role!, content: text! })
      }
      return { changes: 1, lastInsertRowid: stored.length }
    },
  } as unknown as RuntimeDatabase
  const platform: AskBrainPort = {
    stream: (_question, _scope, history, requestId) =>
      new Promise((answer) =>
        asked.push({
          history: history.map(({ content }) => content),
          answer,
          id: requestId,
          tell: (chunk) => listeners.forEach((listener) => listener({ ...chunk, requestId })),
        }),
      ),
    endRequest: (id) => ended.push(id),
    onStreamChunk(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  const brain = createAskBrainController({ db, platform })
  const conversation = createConversation({
    brain,
    getChatId: () => chatId,
    setChatId: (id) => (chatId = id),
    nextFrame: (run) => run(),
  })
  const optionsFor = (scope: AskBrainScope) => ({ scoped: true, getScope: () => ({ scope, folder: null }) })
  const ask = (text: string, scope = NOTES) => conversation.ask(text, optionsFor(scope))
  const shown = () => conversation.store.getState().messages.map(({ content }) => content)
  const next = async (count: number) => {
    while (asked.length < count) await new Promise((resolve) => setTimeout(resolve))
    return asked[count - 1]!
  }
  return { conversation, ask, shown, next, stored, rows, ended, chat: () => chatId }
}

test('a question goes with what was said since its scope was chosen', async () => {
  const { ask, next, shown } = setUp()
  const histories = []
  for (const [at, scope] of [NOTES, NOTES, GLOBAL, GLOBAL].entries()) {
    const work = ask(`q${at}`, scope)
    const { history, answer } = await next(at + 1)
    histories.push(history)
    answer(at === 0 ? { answer: '', sources: [], error: 'broken' } : said(`a${at}`))
    await work
  }
  expect(histories).toEqual([[], ['q0'], [], ['q2', 'a2']])
  expect(shown()).toEqual(['q0', 'broken', 'q1', 'a1', 'q2', 'a2', 'q3', 'a3'])
})

test('an answer that was forgotten since is not shown, and does not go with the next question', async () => {
  const { conversation, ask, next, rows, shown } = setUp()
  const first = ask('What does my diary say?')
  ;(await next(1)).answer(said('secret'))
  await first
  rows[1]!.content = 'removed'
  conversation.refresh()
  await expect.poll(shown).toEqual(['What does my diary say?', 'removed'])
  const second = ask('And what else?')
  const { history, answer } = await next(2)
  expect(history).toEqual(['What does my diary say?', 'removed'])
  rows[0]!.content = 'gone'
  conversation.refresh()
  await expect.poll(shown).toEqual(['gone', 'removed', 'And what else?', ''])
  answer(said('nothing'))
  await second
  expect(shown()).toEqual(['gone', 'removed', 'And what else?', 'nothing'])
})

test('an answer that comes after a new chat has begun is stored, not shown', async () => {
  const { conversation, ask, next, shown, stored, ended, chat } = setUp()
  const first = ask('old')
  const old = await next(1)
  old.tell({ deltaText: 'par' })
  old.tell({ deltaText: 'tial' })
  expect(shown()).toEqual(['old', 'partial'])
  conversation.startNew()
  const second = ask('new')
  const recent = await next(2)
  // The old request would keep the new question waiting.
  expect(ended).toEqual([old.id])
  const { messages } = conversation.store.getState()
  old.tell({ deltaText: 'of the old one' })
  expect(conversation.store.getState().messages).toBe(messages)
  recent.tell({ deltaText: 'fr' })
  expect(shown()).toEqual(['new', 'fr'])
  old.answer(said('late'))
  await first
  expect([shown(), conversation.store.getState().isLoading]).toEqual([['new', 'fr'], true])
  recent.answer(said('fresh'))
  await second
  expect(shown()).toEqual(['new', 'fresh'])
  expect(stored).toEqual(['this chat: old', 'this chat: new', 'another: late', 'this chat: fresh'])

  const third = ask('more')
  const last = await next(3)
  await conversation.remove(chat()!)
  expect(ended).toEqual([old.id, last.id])
  last.answer(said('half'))
  await third
})

test('who comes back to a chat finds its answer still coming', async () => {
  const { conversation, ask, next, shown, chat } = setUp()
  const work = ask('How?')
  const { tell, answer } = await next(1)
  const id = chat()!
  conversation.startNew()
  tell({ deltaText: 'Like' })
  await conversation.open(id)
  expect([shown(), conversation.store.getState().isLoading]).toEqual([['How?', 'Like'], true])
  tell({ deltaText: ' th' })
  expect(shown()).toEqual(['How?', 'Like th'])
  answer(said('Like this'))
  await work
  expect([shown(), conversation.store.getState().isLoading]).toEqual([['How?', 'Like this'], false])
})
