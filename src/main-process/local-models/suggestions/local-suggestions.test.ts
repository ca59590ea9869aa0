import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, readlinkSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SuggestionTier } from '#shared/channels/local-models.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import type { ChannelRegistry, Page } from '../../channels/index.ts'
import { programFolder } from '../../folders.ts'
import { testEngine } from '../fixtures/test-engine.ts'
import { makeTinySuggestionModel } from '../fixtures/tiny-suggestion-model.ts'
import { generationSchema, registerLocalSuggestionIpc } from './channels.ts'
import { cleanSuggestionText } from './clean-suggestion.ts'
import { createLocalSuggestionModel } from './local-suggestion-model.ts'
import { createSuggestionEngine, requireLibraryFor } from './engine.ts'
import { forkLocalSuggestionProcess, type SuggestionProcess } from './model-process.ts'
import { createSuggestionModelFiles, LOCAL_SUGGESTION_TIERS } from './models.ts'

/** Creates both models in small, the windows' requests, and a download server that can misbehave. */
async function setUp() {
  const weights = { mini: makeTinySuggestionModel([' to', ' Kiel']), standard: makeTinySuggestionModel([' home']) }
  const hub = { requests: [] as string[], cutAt: 0, digest: '', cut: () => {} }
  const server = createServer((request, response) => {
    const whole = request.url!.includes('0.8B') ? weights.mini : weights.standard
    const range = request.headers.range
    if (request.method === 'HEAD') {
      const digest = hub.digest || createHash('sha256').update(whole).digest('hex')
      response.writeHead(302, { 'x-linked-etag': `"${digest}"`, location: '/elsewhere' }).end()
      return
    }
    hub.requests.push(range ?? 'all')
    const from = Number(/\d+/.exec(range ?? '0'))
    if (from === whole.length) response.writeHead(416).end()
    else if (hub.cutAt) {
      response.writeHead(200).write(whole.subarray(0, hub.cutAt))
      hub.cut = () => void response.destroy()
    } else response.writeHead(from ? 206 : 200).end(whole.subarray(from))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))

  const models = LOCAL_SUGGESTION_TIERS.map((model) => ({ ...model, weightBytes: weights[model.tier].length }))
  const files = createSuggestionModelFiles(tempFolder(), models)
  const getInstaller = async () => null
  const started: SuggestionProcess[] = []
  const model = createLocalSuggestionModel({
    files,
    engine: testEngine,
    hub: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    getInstaller,
    startProcess(config) {
      started.push(forkLocalSuggestionProcess(config))
      return started.at(-1)!
    },
  })
  const handlers = new Map<string, (page: Page, input?: unknown) => Promise<object>>()
  const channels = {
    handle: (name: string, handler: never) => handlers.set(name, handler),
  } as unknown as ChannelRegistry
  registerLocalSuggestionIpc({ channels, files, model, getInstaller, isSwitchedOn: () => true })
  const send = vi.fn()
  const ask = (name: string, input?: unknown) => handlers.get(`local-suggestion-${name}`)!({ send } as never, input)
  onTestFinished(() => {
    model.stopLocalSuggestionsForQuit()
    server.close()
  })
  /** Installs the model as if it had been downloaded earlier. */
  async function install(tier: SuggestionTier) {
    const path = files.weightsOf(files.modelOf(tier))
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, weights[tier])
    await files.markVerified(files.modelOf(tier), '')
  }
  return { weights, hub, files, send, ask, started, install }
}

const request = { requestId: 'a', notePath: '/vault/Trip.md', prefix: 'We sail now', suffix: '' }

test('a model is downloaded, goes on where it was cut off, and writes', { timeout: 240_000 }, async () => {
  const { weights, hub, files, send, ask } = await setUp()
  vi.spyOn(console, 'warn').mockReturnValue()
  const download = () => ask('model-download', { tier: 'mini' })
  const path = files.weightsOf(files.modelOf('mini'))

  hub.cutAt = 50_000
  const broken = download()
  await expect
    .poll(() => statSync(`${path}.partial`, { throwIfNoEntry: false })?.size, { timeout: 200_000 })
    .toBe(hub.cutAt)
  hub.cut()
  expect(await broken).toMatchObject({ success: false, error: expect.stringContaining('terminated') })
  hub.cutAt = 0
  hub.digest = '0'.repeat(64)
  expect(await download()).toEqual({ success: false, error: 'model integrity check failed' })
  expect(readdirSync(dirname(path))).toEqual([])
  expect(hub.requests).toEqual(['all', 'bytes=50000-'])

  hub.digest = ''
  writeFileSync(`${path}.partial`, weights.mini)
  expect(await ask('model-status')).toMatchObject({ state: 'not-downloaded', selectedTier: null })
  expect(await download()).toEqual({ success: true })
  expect(hub.requests.at(-1)).toBe(`bytes=${weights.mini.length}-`)
  expect(await ask('model-status')).toMatchObject({ state: 'ready', selectedTier: 'mini' })
  const files100 = send.mock.calls.filter(([name, { percent }]) => name.endsWith('progress') && percent === 100)
  expect(files100.at(-1)).toMatchObject([expect.anything(), { file: 'Verifying model integrity' }])

  expect(await ask('generate', request)).toMatchObject({ success: true, suggestion: ' to Kiel', cancelled: false })
  expect(send).toHaveBeenCalledWith(
    'local-suggestion:partial',
    expect.objectContaining({ requestId: 'a', suggestion: ' to' }),
  )
  expect(await ask('generate', { ...request, prefix: 'We sail now ' })).toMatchObject({ suggestion: 'to Kiel' })
  expect(await ask('generate', { ...request, prefix: 'We sail t' })).toMatchObject({ suggestion: 'o Kiel' })

  expect(await ask('model-delete')).toEqual({ success: true })
  expect(existsSync(path)).toBe(false)
  expect(await ask('generate', request)).toEqual({ success: false, error: 'model not downloaded' })
})

test('one model runs at a time, and is replaced when it has ended', { timeout: 240_000 }, async () => {
  const { ask, started, install, files } = await setUp()
  vi.spyOn(console, 'warn').mockReturnValue()
  await install('mini')
  expect(await ask('model-select', { tier: 'standard' })).toEqual({
    success: false,
    error: 'Standard model not downloaded',
  })
  await install('standard')
  expect(files.readSelectedTier()).toBe('mini')

  const early = ask('generate', request)
  expect(await ask('generation-cancel', { requestId: 'a' })).toEqual({ success: true })
  expect(await early).toMatchObject({ success: true, cancelled: true })

  expect(await ask('model-select', { tier: 'standard' })).toEqual({ success: true })
  expect(files.readSelectedTier()).toBe('standard')
  expect(await ask('generate', request)).toMatchObject({ suggestion: ' home' })

  const broken = ask('generate', request)
  started.at(-1)!.kill('SIGKILL')
  expect(await broken).toMatchObject({ success: false, error: expect.stringContaining('local model exited') })
  expect(await ask('generate', request)).toMatchObject({ suggestion: ' home' })
  expect(started).toHaveLength(3)
})

test.each([
  [' to Kiel', ' to Kiel'],
  ["Here's the continuation: to Kiel<|im_end|>", 'to Kiel'],
  ['1\n2\n3\n4', '1\n2\n3'],
  ['one ```js', 'one '],
  ['```js', null],
  [' \n', null],
  ['boat](https://other.example/1)', null],
  [7, null],
  ['x'.repeat(500), 'x'.repeat(320)],
  [`${'x'.repeat(200)} ${'y'.repeat(200)}`, 'x'.repeat(200)],
])('%j is offered as %j', (text, suggestion) => {
  expect(cleanSuggestionText(text)).toBe(suggestion)
})

test.each([
  ['a protected note', { notePath: '/vault/Trip.md.YORV-LOCK' }],
  ['a long text', { prefix: 'x'.repeat(8001) }],
])('%s is refused', (_what, input) => {
  expect(generationSchema.safeParse({ ...request, ...input }).success).toBe(false)
})

test.each([
  ['linux', 'x64', 'linux-x64'],
  ['linux', 'arm64', 'linux-arm64'],
  ['darwin', 'arm64', 'mac-arm64-metal'],
] as const)('the engine for %s on %s has its library', (platform, arch, name) => {
  const [list, lock] = ['package', 'package-lock'].map((file) =>
    JSON.parse(readFileSync(join(programFolder(), `assets/suggestion-engine/${file}.json`), 'utf8')),
  )
  requireLibraryFor(platform, arch, list, lock)
  const library = `@node-llama-cpp/${name}`
  expect(lock.packages[''].dependencies).toEqual(list.dependencies)
  expect(list.dependencies[library]).toBe(list.dependencies['node-llama-cpp'])
  expect(lock.packages[`node_modules/${library}`].optional).toBeUndefined()
  expect(() => requireLibraryFor('linux', 'ia32', list, lock)).toThrow('no suggestion engine for linux on ia32')
})

const engineSource = join(programFolder(), 'assets/suggestion-engine')

test('whoever pauses hears so when the engine is no longer being installed', async () => {
  const folder = tempFolder()
  const control = new AbortController()
  const shares: number[] = []
  const installed = createSuggestionEngine(folder, engineSource).provide(control.signal, (received) => {
    shares.push(received)
    if (received) control.abort()
  })
  await expect(installed).rejects.toThrow('aborted')
  expect(shares).toEqual([0, 1])
  const folders = readdirSync('/proc').map((id) => {
    try {
      return readlinkSync(`/proc/${id}/cwd`)
    } catch {
      return ''
    }
  })
  expect(folders.filter((path) => path.startsWith(folder))).toEqual([])
})

test('without a network the engine says so, soon and in plain words', async () => {
  vi.stubEnv('npm_config_registry', 'http://127.0.0.1:9/')
  vi.stubEnv('npm_config_cache', tempFolder())
  onTestFinished(() => void vi.unstubAllEnvs())
  const installed = createSuggestionEngine(tempFolder(), engineSource).provide(AbortSignal.timeout(30_000))
  await expect(installed).rejects.toThrow('Check your internet connection')
})
