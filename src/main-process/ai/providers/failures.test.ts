import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  assertBreakerAllows,
  classifyAIError,
  createAIChatClient,
  ManagedAIError,
  parseModelJson,
  recordBreakerFailure,
  recordBreakerSuccess,
  type AIConfig,
} from './index.ts'
import { withAIRetry } from './retry.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(() => vi.useRealTimers())

const withStatus = (status: number, message = '') => Object.assign(new Error(message), { status })

test.each([
  [withStatus(429), 'rate_limit'],
  [withStatus(403), 'auth'],
  [withStatus(400, 'Unknown field'), 'parse'],
  [withStatus(400, 'API key not valid. Please pass a valid API key.'), 'auth'],
  [withStatus(503), 'network'],
  [withStatus(404, 'No such model'), 'unknown'],
  [new Error('Quota used up (503)'), 'rate_limit'],
  [new Error('It took 1500 ms'), 'unknown'],
  [new TypeError('terminated'), 'network'],
  [new Error('Unexpected token < in JSON'), 'parse'],
  ['connect ECONNREFUSED', 'network'],
  [undefined, 'unknown'],
  [new ManagedAIError('timeout', { errorType: 'auth', transient: false }), 'auth'],
])('%s is of the type %s', (error, type) => expect(classifyAIError(error)).toBe(type))

const network = new Error('fetch failed')
const fail = (key: string, times: number, error: unknown = network) => {
  for (let time = 0; time < times; time++) recordBreakerFailure(key, error)
}
const refusal = 'AI service temporarily unavailable, will retry automatically'

test('after five network failures nothing is asked for 30 seconds, then one failure is enough', () => {
  fail('a', 4)
  assertBreakerAllows('a')
  fail('a', 1)
  expect(() => assertBreakerAllows('a')).toThrow(refusal)
  assertBreakerAllows('another')
  vi.advanceTimersByTime(29_900)
  expect(() => assertBreakerAllows('a')).toThrow(refusal)
  vi.advanceTimersByTime(100)
  assertBreakerAllows('a')
  fail('a', 1, withStatus(401))
  assertBreakerAllows('a')
  fail('a', 1)
  expect(() => assertBreakerAllows('a')).toThrow(refusal)
  vi.advanceTimersByTime(30_000)
  assertBreakerAllows('a')
  recordBreakerSuccess('a')
  fail('a', 4)
  assertBreakerAllows('a')
})

test('only network failures close to each other count, and none of the own server', () => {
  fail('ollama', 20)
  assertBreakerAllows('ollama')
  fail('b', 20, withStatus(429))
  fail('b', 4)
  vi.advanceTimersByTime(61_000)
  fail('b', 4)
  assertBreakerAllows('b')
  vi.advanceTimersByTime(59_000)
  fail('b', 1)
  expect(() => assertBreakerAllows('b')).toThrow(refusal)
})

test('what may pass is tried three times, all else once', async () => {
  const operation = vi.fn(async () => Promise.reject(network))
  const outcome = withAIRetry(operation).catch((error) => error)
  await vi.advanceTimersByTimeAsync(3500)
  expect(await outcome).toBe(network)
  expect(operation).toHaveBeenCalledTimes(3)
  const refused = vi.fn(async () => Promise.reject(withStatus(401)))
  await expect(withAIRetry(refused)).rejects.toThrow()
  expect(refused).toHaveBeenCalledTimes(1)
})

test('a question counts as one failure, however often it was tried', async () => {
  const fetched = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('fetch failed'))
  const config: AIConfig = { provider: 'gemini', apiKey: '', model: 'm', useManagedAI: true, sessionToken: 's' }
  config.managedBaseUrl = 'http://managed.test'
  const { chat } = createAIChatClient(config)
  const ask = async () => {
    const outcome = chat({ feature: 'summarize', systemPrompt: '', turns: [{ role: 'user', content: 'Hm' }] }).catch(
      (error: Error) => error.message,
    )
    await vi.advanceTimersByTimeAsync(3500)
    return outcome
  }
  for (let time = 0; time < 5; time++) expect(await ask()).toBe('Managed AI: network error (fetch failed)')
  expect(await ask()).toBe(refusal)
  expect(fetched).toHaveBeenCalledTimes(15)
  fetched.mockRestore()
})

test.each([
  ['{"a":1}', { a: 1 }],
  ['Here it is:\n```JSON\n{"a":1}\n```\nand {more}', { a: 1 }],
  ['So {"a":{"b":2}} it is', { a: { b: 2 } }],
  ['```json\n{"a":"```js```"}\n```', { a: '```js```' }],
])('JSON is found in %j', (text, value) => expect(parseModelJson(text)).toEqual(value))

test('an answer without JSON is an error', () =>
  expect(() => parseModelJson('Sorry, no')).toThrow('AI response did not contain a JSON object'))
