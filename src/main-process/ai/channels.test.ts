import { expect, onTestFinished, test, vi } from 'vitest'
import type { Page } from '../channels/index.ts'
import { openIndexDatabase } from '../database/index.ts'
import { registerAiIpc } from './channels.ts'
import { createAIUsage } from './configuration/index.ts'
import type { Context } from './context.ts'
import { createEndableRequests } from './endable-requests.ts'
import type { AIConfig } from './providers/index.ts'
import { postPatiently } from './providers/ollama-request.ts'

vi.mock('./providers/ollama-request.ts', () => ({ postPatiently: vi.fn() }))

const SUMMARY = { summary: 'Beans.', actionItems: ['Sow'], keyDates: [], risks: [] }
const text = 'Beans are to be sown in May, and watered every day until June.'

function setUp() {
  vi.spyOn(console, 'log').mockReturnValue()
  const index = openIndexDatabase(':memory:')
  index.upsertNote({ path: '/v/Beans.md', title: 'Beans', created: 1, modified: 1 })
  const message = { content: JSON.stringify(SUMMARY) }
  const requests = vi.mocked(postPatiently).mockReset()
  requests.mockImplementation(async () => new Response(`${JSON.stringify({ message, done: true })}\n`))
  onTestFinished(() => {
    index.getDb().close()
    vi.restoreAllMocks()
  })
  const config: AIConfig = { provider: 'ollama', apiKey: '', model: 'llama3', useManagedAI: false }
  const events: string[] = []
  const gone = new Set<() => void>()
  const page = {
    alive: true,
    send: (_event: string, { eventName }: { eventName: string }) => events.push(eventName),
    onGone: (listener: () => void) => (gone.add(listener), () => gone.delete(listener)),
  }
  const handlers = new Map<string, (page: Page, ...args: unknown[]) => unknown>()
  const add = (name: string, handler: never) => void handlers.set(name, handler)
  const channels = { handle: add, listen: add } as unknown as Context['channels']
  registerAiIpc({
    channels,
    getSetting: (() => '') as unknown as Context['getSetting'],
    getVaultPath: () => '/v',
    index,
    getAIConfig: async () => config,
    usage: createAIUsage(index),
    runEndable: createEndableRequests({ channels }),
  })
  const call = (name: string, ...args: unknown[]) => handlers.get(name)!(page as unknown as Page, ...args)
  return { call, closeWindow: () => gone.forEach((listener) => listener()), config, events, index, requests }
}

test('a summary is made once for each text, and is there without a service', async () => {
  const { call, config, events, index, requests } = setUp()
  expect(await call('get-cached-note-summary', '/v/Beans.md', text)).toBeNull()
  expect(await call('summarize-note', '/v/Beans.md', text)).toEqual({ ...SUMMARY, cached: false, provider: 'ollama' })
  config.model = ''
  expect(await call('summarize-note', '/v/Beans.md', text)).toEqual({ ...SUMMARY, cached: true })
  expect(await call('get-cached-note-summary', '/v/Beans.md', text)).toEqual(SUMMARY)
  expect(await call('summarize-note', '/v/Beans.md', `${text}!`)).toMatchObject({ error: 'no-ollama-model' })
  expect(requests).toHaveBeenCalledTimes(1)
  expect(events).toEqual(['ai_summarize_triggered', 'ai_summarize_completed', 'ai_summarize_cache_hit'])
  expect(index.getAIQuotaUsed('summarize')).toBe(1)

  config.model = 'llama3'
  await call('summarize-note', '/v/Beans.md', `${text}!`, true)
  expect(events.slice(3)).toEqual(['ai_summarize_completed'])

  config.model = 'a better one'
  const again = () => call('summarize-note', '/v/Beans.md', `${text}!`)
  expect([await again(), await again()]).toMatchObject([{ cached: false }, { cached: true }])
  // Older versions did not store who wrote it.
  index.getDb().prepare("UPDATE note_summaries SET summary = json_remove(summary, '$.writer')").run()
  expect(await again()).toMatchObject({ cached: false })
})

test('protected notes and what can not be understood are not sent', async () => {
  const { call, requests } = setUp()
  const locked = '/v/Diary.md.yorv-lock'
  const refused = { error: 'ai-failed', message: 'Protected notes are never sent to an AI service.' }
  expect(await call('summarize-note', locked, text)).toMatchObject(refused)
  expect(await call('format-note', locked, text)).toMatchObject(refused)
  expect(await call('refine-tags', locked, text, [], [])).toMatchObject(refused)
  expect(await call('transform-selection', locked, text, 'shorten')).toMatchObject(refused)
  for (const wrong of [['rewrite'], ['custom', ' ']])
    expect(await call('transform-selection', '/v/Beans.md', text, ...wrong)).toEqual({
      transformed: '',
      error: 'invalid-input',
    })
  expect(requests).not.toHaveBeenCalled()
})

test('a question ends with its window, or when nobody waits for the answer', async () => {
  const { call, closeWindow, requests } = setUp()
  for (const end of [closeWindow, () => call('end-ai-request', 'one')]) {
    const asked = new Promise<AbortSignal>((resolve) =>
      requests.mockImplementation((_url, _body, signal) => {
        resolve(signal!)
        return new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason)))
      }),
    )
    const answer = call('transform-selection', '/v/Beans.md', text, 'shorten', undefined, 'one')
    const signal = await asked
    end()
    expect(signal.aborted).toBe(true)
    expect(await answer).toMatchObject({ error: 'ai-failed' })
  }
})

test('whoever asks for a model that is gone reads its name', async () => {
  const { call, config } = setUp()
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response('{}', { status: 404 }))
  Object.assign(config, { provider: 'openai', apiKey: 'secret', model: 'gpt-4o' })
  for (const [name, ...more] of [
    ['summarize-note'],
    ['format-note'],
    ['refine-tags', [], []],
    ['transform-selection', 'shorten'],
  ] as const)
    expect(await call(name, '/v/Beans.md', text, ...more)).toMatchObject({
      message: expect.stringContaining('the model "gpt-4o"'),
    })
})
