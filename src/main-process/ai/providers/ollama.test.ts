import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import {
  askAboutOtherUsers,
  byokChatCompletion,
  byokChatStream,
  createAIChatClient,
  CutAnswerError,
  endWhenSilent,
  listOllamaModels,
  readOllamaContext,
  type AIConfig,
} from './index.ts'

/** What the server does with each request. */
let answer: (response: ServerResponse) => void
const bodies: Record<string, unknown>[] = []
const server = createServer((request, response) => {
  void (request.method === 'GET' ? Promise.resolve({}) : json(request)).then((body) => {
    bodies.push(body as Record<string, unknown>)
    answer(response)
  })
})
let config: AIConfig

beforeEach(async () => {
  bodies.length = 0
  vi.spyOn(console, 'warn').mockReturnValue()
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const ollamaUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  config = { provider: 'ollama', apiKey: '', model: 'llama3', ollamaUrl, useManagedAI: false }
})
afterEach(() => {
  vi.useRealTimers()
  server.closeAllConnections()
  server.close()
})

const turns = [{ role: 'user' as const, content: 'Hm' }]
const piece = (content: string) => `${JSON.stringify({ message: { content } })}\n`
const LAST = `${JSON.stringify({ message: { content: '' }, done: true, done_reason: 'stop', prompt_eval_count: 7 })}\n`

/** What came of an answer, and how it ended. */
async function ask() {
  let text = ''
  let end: unknown
  try {
    for await (const event of endWhenSilent((signal) => byokChatStream(config, '', turns, signal))) {
      if ('deltaText' in event) text += event.deltaText
      else end = event
    }
  } catch (error) {
    end = (error as Error).message
  }
  return { text, end }
}

test('only models that can answer are offered, since the first one is chosen by itself', async () => {
  const models = [
    { name: 'nomic-embed-text:latest', details: { family: 'nomic-bert' } },
    { name: 'all-minilm:latest', details: { family: 'bert' } },
    { name: 'qwen3-embedding:0.6b', details: { family: 'qwen3' } },
    { name: 'llama3.1:8b', details: { family: 'llama' } },
    { name: 'mine' },
  ]
  answer = (response) => response.end(JSON.stringify({ models }))
  expect(await listOllamaModels(config.ollamaUrl)).toEqual({ ok: true, models: ['llama3.1:8b', 'mine'] })
})

test('lines may arrive in pieces, and one that is none is passed over', async () => {
  answer = (response) => {
    const bytes = Buffer.from(`${piece('Gr')}nonsense\n${piece('üß')}${LAST}`)
    const middleOfLetter = bytes.indexOf('ü') + 1
    response.write(bytes.subarray(0, middleOfLetter))
    setTimeout(() => response.end(bytes.subarray(middleOfLetter)), 20)
  }
  expect(await ask()).toEqual({ text: 'Grüß', end: { final: { usage: { inputTokens: 7 } } } })
})

test.each<[string, typeof answer, object]>([
  [
    'an error in the middle of an answer',
    (response) => response.end(`${piece('Half')}{"error":"the model has crashed"}\n`),
    { text: 'Half', end: 'the model has crashed' },
  ],
  [
    'a connection that is lost',
    (response) => response.write(piece('Half'), () => response.destroy()),
    { text: 'Half', end: 'The answer was cut off: the connection was lost.' },
  ],
  [
    'a refusal',
    (response) => response.writeHead(404).end('{"error":"model \'llama3\' not found"}'),
    { text: '', end: "model 'llama3' not found" },
  ],
  [
    'another program at the address',
    (response) => response.writeHead(502).end('<html>'),
    { text: '', end: 'Ollama request failed (502)' },
  ],
])('%s is told in the words of the server', async (_name, answers, expected) => {
  answer = answers
  expect(await ask()).toEqual(expected)
  if ((expected as { text: string }).text)
    expect(await byokChatCompletion(config, '', turns)).toMatchObject({ text: 'Half', cut: expect.any(Error) })
})

test('the length of a model is that of its family, or the least that the server takes', async () => {
  answer = (response) => response.end('{"model_info":{"general.architecture":"qwen2","qwen2.context_length":32768}}')
  expect(await readOllamaContext(config)).toBe(32_768)
  answer = (response) => response.writeHead(404).end('404 page not found')
  expect(await readOllamaContext(config)).toBe(4096)
})

const untilTimerRuns = async () => {
  while (vi.getTimerCount() === 0) await new Promise((resolve) => setImmediate(resolve))
}

test('a model may be silent for long before its first word, not after it, and is not asked again then', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  let begin = () => {}
  answer = (response) => (begin = () => response.write(piece('Half')))
  const text = createAIChatClient(config).chat({ feature: 'summarize', systemPrompt: '', turns, jsonMode: true })
  const outcome = text.catch((error: Error) => error.message)
  await expect.poll(() => bodies).toMatchObject([{ stream: true, format: 'json' }])
  vi.advanceTimersByTime(600_000)
  begin()
  await untilTimerRuns()
  vi.advanceTimersByTime(60_000)
  expect(await outcome).toBe('The answer was cut off: nothing more came for a minute.')
  expect(bodies).toHaveLength(1)
})

test('a request that is ended leaves the server free, and is no failure', async () => {
  const closed = vi.fn()
  answer = (response) => void response.on('close', closed).write(piece('Half'))
  for (let time = 0; time < 6; time++) {
    const leaving = new AbortController()
    const { chat } = createAIChatClient({ ...config, ended: leaving.signal })
    const outcome = chat({ feature: 'summarize', systemPrompt: '', turns }).catch((error: unknown) => error)
    await expect.poll(() => bodies.length).toBe(time + 1)
    leaving.abort(new CutAnswerError('ended'))
    expect(await outcome).toEqual(new CutAnswerError('ended'))
    await expect.poll(() => closed.mock.calls.length).toBe(time + 1)
  }
})

test('another user who listens in place of the server gets nothing unless our user agrees', async () => {
  answer = (response) => response.end(`${piece('Yes')}${LAST}`)
  const may = vi.fn().mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  askAboutOtherUsers(may)
  // From now on, this process accepts connections as another user than the one for whom it runs.
  const ourUser = process.getuid!()
  const otherUser = ourUser || 4242
  vi.spyOn(process, 'getuid').mockReturnValue(otherUser + 1)
  process.seteuid!(otherUser)
  onTestFinished(() => process.seteuid!(ourUser))

  expect(await ask()).toEqual({ text: '', end: expect.stringContaining('so nothing was sent') })
  expect(bodies).toEqual([])
  expect(await ask()).toMatchObject({ text: 'Yes' })
  expect(await ask()).toMatchObject({ text: 'Yes' })
  expect(may).toHaveBeenCalledTimes(2)
})
