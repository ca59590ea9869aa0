import { EventEmitter } from 'node:events'
import { rmSync } from 'node:fs'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createEmbeddingClient, type EmbeddingRequest, forkEmbeddingProcess } from './embedding-client.ts'
import { writeTinyModel } from './fixtures/tiny-model.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** A process whose answers come from the test. */
class FakeProcess extends EventEmitter {
  readonly requests: EmbeddingRequest[] = []
  readonly kill = vi.fn(() => true)
  readonly reply: (request: EmbeddingRequest) => unknown
  constructor(reply: (request: EmbeddingRequest) => unknown) {
    super()
    this.reply = reply
  }
  send(request: EmbeddingRequest): boolean {
    this.requests.push(request)
    const value = request.type === 'initialize' ? true : this.reply(request)
    if (value !== undefined) queueMicrotask(() => this.emit('message', { id: request.id, ok: value !== null, value }))
    return true
  }
}

function clientOver(reply: (request: EmbeddingRequest) => unknown) {
  const started: FakeProcess[] = []
  const client = createEmbeddingClient(() => {
    started.push(new FakeProcess(reply))
    return started.at(-1) as never
  })
  return { client, started }
}

const failureOf = (work: Promise<unknown>) =>
  work.then(
    () => 'none',
    (error: Error) => error.message,
  )

test('only 384 finite numbers are a vector', async () => {
  const good = new Float32Array(384).fill(0.5)
  const answers: unknown[] = [good, good.slice(1), good.with(3, Infinity), [...good], null]
  const { client } = clientOver(() => answers.shift())
  expect(await client.embedText('')).toEqual(good)
  for (const message of [
    'Invalid embedding result',
    'Invalid embedding result',
    'Invalid embedding result',
    'Embedding process could not complete the request',
  ]) {
    expect(await failureOf(client.embedText(''))).toBe(message)
  }
})

test('a silent process fails all that wait, and the next request starts another', async () => {
  vi.useFakeTimers()
  const { client, started } = clientOver(() => undefined)
  await client.warmUpEmbeddings()
  const waiting = Array.from({ length: 16 }, () => failureOf(client.embedText('')))
  await vi.advanceTimersByTimeAsync(1000)
  expect(await failureOf(client.embedText(''))).toBe('Embedding process queue full')
  expect(started[0]!.requests).toHaveLength(17)

  await vi.advanceTimersByTimeAsync(180_000)
  expect(new Set(await Promise.all(waiting))).toEqual(new Set(['Embedding process timed out']))
  expect([client.isEmbeddingModelReady(), started[0]!.kill.mock.calls.length]).toEqual([false, 1])
  await client.warmUpEmbeddings()
  started[0]!.emit('exit')
  expect([client.isEmbeddingModelReady(), started.length]).toEqual([true, 2])
  started[1]!.emit('exit')
  expect(client.isEmbeddingModelReady()).toBe(false)
  await Promise.all([client.reviveEmbeddings(), client.reviveEmbeddings()])
  expect([client.isEmbeddingModelReady(), started.length]).toEqual([true, 3])
})

test('the real program turns texts into vectors that tell their subjects apart', async () => {
  const folder = tempFolder()
  const model = writeTinyModel(folder, {
    '[UNK]': [],
    '[CLS]': [],
    '[SEP]': [],
    cat: [1, 0.2],
    dog: [0.9, 0.3],
    car: [0, 0, 1],
    '##s': [],
  })
  const client = createEmbeddingClient(forkEmbeddingProcess(folder, model))
  onTestFinished(() => {
    client.stopEmbeddingProcess('')
    rmSync(folder, { recursive: true })
  })
  const [cats, dog, car] = await Promise.all(['Cats!', 'a dog', 'CAR'].map((text) => client.embedText(text)))
  const similarity = (one: Float32Array, other: Float32Array) =>
    one.reduce((sum, value, at) => sum + value * other[at]!, 0)
  expect(similarity(cats!, cats!)).toBeCloseTo(1)
  expect(similarity(cats!, dog!)).toBeGreaterThan(0.95)
  expect(similarity(cats!, car!)).toBe(0)
})

test('a model that cannot be loaded says why', async () => {
  const nothing = { modelName: 'nothing', revision: 'main', files: [] }
  const client = createEmbeddingClient(forkEmbeddingProcess(tempFolder(), nothing))
  expect(await failureOf(client.embedText(''))).toMatch(/no such file.+vocab\.txt/)
})
