import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { managedBlockedReasonFromError, managedUserMessage } from '../configuration/index.ts'
import type { AIConfig, AIStreamEvent, ChatTurn } from '../providers/index.ts'
import { fetchManagedQuotaSnapshot, managedChatCompletion, managedChatStream, managedToolCall } from './index.ts'

/** A small stand-in for the service: it gives one answer, and keeps what it was asked. */
let answer: { status?: number; body: unknown }
let asked: { request: IncomingMessage; body: string } | undefined
const server = createServer((request, response) => {
  void text(request).then((body) => {
    asked = { request, body }
    response.statusCode = answer.status ?? 200
    response.end(typeof answer.body === 'string' ? answer.body : JSON.stringify(answer.body))
  })
})
let config: AIConfig
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const managedBaseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  config = { provider: 'gemini', apiKey: '', model: '', useManagedAI: true, sessionToken: 'token', managedBaseUrl }
})
afterAll(() => void server.close())
beforeEach(() => (asked = undefined))

const turns: ChatTurn[] = [{ role: 'user', content: 'Hm?' }]
const request = { feature: 'summarize' as const, systemPrompt: 'Be brief.', turns, jsonMode: true }
const failureOf = (work: Promise<unknown>) => work.then(() => null).catch((error) => error)

test('a question and its answer', async () => {
  const usage = { inputTokens: 3, outputTokens: 1 }
  answer = { body: { text: '', usage, meta: { warning: 'global_cap_80' } } }
  expect(await managedChatCompletion(config, request)).toEqual({ text: '', usage, warning: 'global_cap_80' })
  expect(asked!.request).toMatchObject({ method: 'POST', url: '/v1/ai/chat' })
  expect(asked!.request.headers.authorization).toBe('Bearer token')
  expect(JSON.parse(asked!.body)).toEqual({
    feature: 'summarize',
    messages: [{ role: 'system', content: 'Be brief.' }, ...turns],
    model: '',
    response_format: 'json',
  })
  answer = { body: { text: 5 } }
  expect(await failureOf(managedChatCompletion(config, request))).toMatchObject({
    message: 'Managed AI: malformed response body',
    errorType: 'parse',
  })
})

test.each([
  [429, { error: 'quota_exceeded' }, 'rate_limit', false, 'quota_exceeded'],
  [429, '', 'rate_limit', true, 'http_error'],
  [503, { error: 'service_at_capacity' }, 'rate_limit', false, 'service_at_capacity'],
  [503, { error: 'upstream_error' }, 'network', true, 'upstream_error'],
  [402, { error: 'subscription_required' }, 'auth', false, 'subscription_required'],
  [400, { error: 'bad_request' }, 'parse', false, 'bad_request'],
  [418, 'tea', 'unknown', false, 'http_error'],
])('status %i with %j', async (status, body, errorType, transient, code) => {
  answer = { status, body }
  expect(await failureOf(managedChatCompletion(config, request))).toMatchObject({ errorType, transient, code })
})

test('a stream skips what it cannot read, and tells of an error in its middle', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const lines = [
    ': a comment',
    'event: piece\ndata: {"deltaText":"Good ","final":{"usage":{"inputTokens":2}}}',
    'data: nonsense',
    'data: {"error":"upstream_error"}',
    'data: {"deltaText":"too late"}',
  ]
  answer = { body: lines.map((line) => `${line}\n\n`).join('') }
  const events: AIStreamEvent[] = []
  async function read() {
    for await (const event of managedChatStream(config, 'ask_brain', 'Be brief.', turns)) events.push(event)
  }
  expect(await failureOf(read())).toMatchObject({
    message: 'Managed AI: upstream_error (mid-stream)',
    errorType: 'network',
    transient: true,
  })
  expect(events).toEqual([{ deltaText: 'Good ' }, { final: { usage: { inputTokens: 2 } } }])
  expect(warn).toHaveBeenCalledOnce()
})

test('a tool is called under its own name', async () => {
  const call = { name: 'slack.search', arguments: { words: 'sync' } }
  answer = { body: { tool_call: call } }
  const tools = [{ name: call.name, description: 'Search', inputSchema: { type: 'object' as const, properties: {} } }]
  const result = await managedToolCall(config, 'ask_brain', '', turns, tools)
  expect(result).toMatchObject({ type: 'tool_call', call })
  expect(JSON.parse(asked!.body).tools).toEqual([
    { name: call.name, description: 'Search', input_schema: { type: 'object', properties: {} } },
  ])
})

test('the quota holds only numbers', async () => {
  const by_feature = {
    summarize: { count: 4, cents: 2 },
    autotag: { count: '4', cents: 2 },
    other: { count: 1, cents: 1 },
  }
  answer = { body: { spent_cents: 12, budget_cents: 'much', by_feature } }
  const none = { count: 0, cents: 0 }
  expect(await fetchManagedQuotaSnapshot(config)).toEqual({
    spent_cents: 12,
    budget_cents: null,
    pct: 0,
    by_feature: {
      ask_brain: none,
      summarize: by_feature.summarize,
      autotag: none,
      transcription: none,
      voice_insights: none,
    },
    period_resets_at: 0,
  })
  answer = { body: {} }
  expect(await fetchManagedQuotaSnapshot(config)).toBeNull()
})

test('without an address or an account nothing is sent, and the user learns why', async () => {
  const notSetUp = await failureOf(managedChatCompletion({ ...config, managedBaseUrl: undefined }, request))
  expect(managedUserMessage(notSetUp)).toContain('not set up')
  expect(managedBlockedReasonFromError(notSetUp)).toBeUndefined()
  const signedOut = await failureOf(managedChatCompletion({ ...config, sessionToken: undefined }, request))
  expect(signedOut.message).toBe('Managed AI: missing session token')
  expect(asked).toBeUndefined()
})
