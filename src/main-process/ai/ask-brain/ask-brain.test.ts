import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { AskBrainResult, AskBrainScope, AskBrainTurn } from '#shared/channels/ask-brain.ts'
import { noteBaseName } from '#shared/paths/index.ts'
import { DEFAULT_MODELS } from '#shared/settings/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createVendors } from '#tests/vendors.ts'
import type { Page } from '../../channels/index.ts'
import { openIndexDatabase, type IndexDatabase } from '../../database/index.ts'
import type { HybridSearch } from '../../indexing/reader/hybrid-search.ts'
import { openVectorStore } from '../../indexing/embeddings/vector-store.ts'
import { createReaderJobs } from '../../indexing/reader/reader-jobs.ts'
import { createAIUsage } from '../configuration/index.ts'
import { CutAnswerError, type AIConfig } from '../providers/index.ts'
import { trimChatHistory } from './chat-history.ts'
import { registerAskBrainIpc, type AskBrainGiven } from './channels.ts'
import { selectCitedSources } from './cited-sources.ts'

const mock = createVendors()
let vault: string
let index: IndexDatabase
let config: AIConfig
let chunks: object[]
let given: AskBrainGiven
let leaving: AbortController
let mostNotes: number
let ask: (question: string, scope?: AskBrainScope | null, history?: AskBrainTurn[]) => Promise<AskBrainResult>

beforeAll(() => mock.start())
afterAll(() => mock.stop())
beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue()
  mock.reset()
  vault = join(tempFolder(), 'vault')
  index = openIndexDatabase(':memory:')
  config = { provider: 'ollama', apiKey: '', model: 'llama3', ollamaUrl: mock.url, useManagedAI: false }
  chunks = []
  mostNotes = 10
  const send = (event: string, chunk: object) => event === 'ai:stream-chunk' && chunks.push(chunk)
  const page = { alive: true, send } as unknown as Page
  const jobs = createReaderJobs(index.getDb())
  given = {
    channels: {
      handle: (_name: string, handler: Function) =>
        (ask = (question, scope = null, history = []) => handler(page, question, scope, history, 'id')),
    },
    runEndable: (_page: Page, _id: string, asked: AIConfig, run: (config: AIConfig) => unknown) =>
      run({ ...asked, ended: (leaving = new AbortController()).signal }),
    getSetting: (key: string) =>
      ({ 'ai.maxContextNotes': mostNotes, 'files.excludedFolders': '.git, Attic' })[key] ?? true,
    getVaultPath: () => vault,
    indexing: {
      isVectorStoreReady: () => true,
      isEmbeddingModelReady: () => false,
      reader: {
        searchContent: async (...search: Parameters<typeof jobs.searchContent>) => jobs.searchContent(...search),
        findBestPieces: async (...search: Parameters<typeof jobs.findBestPieces>) => jobs.findBestPieces(...search),
      },
    },
    getAIConfig: async () => config,
    usage: createAIUsage(index),
    tools: { listConnected: async () => [], call: vi.fn() },
    readCalendar: async () => null,
  } as unknown as AskBrainGiven
  registerAskBrainIpc(given)
})
afterEach(() => {
  index.getDb().close()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

function save(name: string, text: string): string {
  const path = join(vault, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  index.upsertNote({ path, title: noteBaseName(path), created: 1, modified: 1 })
  index.getDb().prepare('INSERT INTO notes_fts VALUES (?, ?, ?)').run(path, noteBaseName(path), text)
  return path
}
const sent = () => JSON.stringify(mock.getRequests().map(({ body }) => body))

test('an answer comes in pieces with the notes that it cites, and is counted', async () => {
  save('Garden/Beans.md', 'Sow beans in May')
  save('Garden/Tulips.md', 'No beans')
  save('Work.md', 'beans count')
  mock.onMessage(/beans/, { content: 'In May [s2].' }, { chunkSize: 6 })
  const { answer, sources, error } = await ask('When are beans sown?', {
    mode: 'folder',
    folderPath: join(vault, 'Garden'),
  })
  expect([answer, error]).toEqual(['In May [s2].', undefined])
  expect(sources).toHaveLength(1)
  expect(chunks.map((chunk) => Object.keys(chunk)[0])).toEqual(['sources', 'deltaText', 'deltaText', 'sources', 'done'])
  expect(chunks[1]).toEqual({ deltaText: 'In May', requestId: 'id' })
  expect(chunks[3]).toEqual({ sources, requestId: 'id' })
  expect(sent()).not.toContain('count')
  expect(index.getAIQuotaUsed('ask_brain')).toBe(1)
})

test('nothing outside the vault, excluded or protected is read', async () => {
  const outside = join(dirname(vault), 'secret-outside.md')
  const [open, locked, inside] = [
    save('Open.md', 'open words'),
    save('Diary.md.yorv-lock', 'secret-locked'),
    save('Private/Plan.md', 'secret-folder'),
  ]
  writeFileSync(outside, 'secret-outside')
  save('Private/folder.yorv-keys', '{}')
  save('Old/Attic/Trunk.md', 'secret words')
  // The note was locked a moment ago, and its words are still in the index.
  save('Just.md', 'secret words')
  save('Just.md.yorv-lock', '')
  mock.onMessage(/words/, { content: 'Fine.' })
  vi.spyOn(console, 'warn').mockReturnValue()
  await ask('Which words?', {
    mode: 'notes',
    notePaths: [outside, `${vault}/../secret-outside.md`, locked, open, inside],
  })
  await ask('Which words?')
  expect(await ask('Which words?', { mode: 'notes', notePaths: [locked] })).toMatchObject({
    error: 'Protected notes are never sent to an AI service.',
  })
  expect(sent()).toContain('open words')
  expect(sent()).not.toContain('secret')
})

test('an answer is not kept if its note was protected while it came', async () => {
  const path = save('Diary.md', 'secret words')
  mock.onMessage(/words/, { content: 'They are secret [S1].' }, { chunkSize: 6, latency: 20 })
  const asked = ask('Which words?')
  await expect.poll(() => chunks.at(-1)).toHaveProperty('deltaText')
  writeFileSync(`${path}.yorv-lock`, '')
  expect(await asked).toEqual({ answer: '', sources: [], error: expect.stringContaining('is protected now') })
})

test('notes near in meaning are read, too, unless one is named', async () => {
  const [beans, plan] = [save('Beans.md', 'legumes in a row'), save('Garden Plan Spring.md', 'tulips')]
  const near = { path: beans, title: 'Beans', snippet: 'legumes', score: 0, source: 'semantic', modified: 1 }
  const hybridSearch = async ({ byWords }: Pick<HybridSearch, 'byWords'>) => [...byWords, near]
  Object.assign(given.indexing.reader, { hybridSearch })
  const embedText = vi.fn(async () => new Float32Array())
  Object.assign(given.indexing, { isEmbeddingModelReady: () => true, embedText })
  mock.onMessage(/./, { content: 'So.' })
  const pathsFor = async (question: string) => (await ask(question)).sources.map(({ path }) => path)
  expect(await pathsFor('Which tulips, and which pulses?')).toEqual([plan, beans])
  expect(await pathsFor('What is in my garden plan spring?')).toEqual([plan])
  vi.spyOn(console, 'error').mockReturnValue()
  embedText.mockRejectedValue(new Error('The model has ended'))
  expect(await pathsFor('Which tulips, and which pulses?')).toEqual([plan])
})

test('a connected service is asked once, and the answer names it', async () => {
  const tool = {
    name: 'slack.list_mentions',
    description: 'Mentions',
    inputSchema: { type: 'object' as const, properties: {} },
  }
  given.tools.listConnected = async () => [tool]
  given.tools.call = vi.fn(async () => ({ success: true as const, output: [{ text: 'Ping' }] }))
  mock.onMessage(/Ping/, { content: 'Ann wrote "Ping".' })
  const call = JSON.stringify({ name: tool.name, parameters: { limit: 2 } })
  mock.onMessage(/pinged me/, { content: `<think>Slack knows.</think>\n\`\`\`json\n${call}\n\`\`\`` })
  mock.onMessage(/mentions me/, { toolCalls: [{ name: tool.name, arguments: '{"limit":2}' }] })
  const source = { title: 'Slack', path: '', snippet: '', connector: 'slack' }
  expect(await ask('Who mentions me?')).toEqual({ answer: 'Ann wrote "Ping".', sources: [source] })
  expect(given.tools.call).toHaveBeenCalledExactlyOnceWith(tool.name, { limit: 2 })
  expect(chunks.slice(0, 4)).toEqual([
    { sources: [], requestId: 'id' },
    { sources: [source], requestId: 'id' },
    { toolCall: { name: tool.name, status: 'calling' }, requestId: 'id' },
    { toolCall: { name: tool.name, status: 'complete' }, requestId: 'id' },
  ])
  // Small models write the tool call as text.
  expect(await ask('Who pinged me?')).toEqual({ answer: 'Ann wrote "Ping".', sources: [source] })
  expect(given.tools.call).toHaveBeenLastCalledWith(tool.name, { limit: 2 })
})

test.each([
  ['<think>\nThe beans {are} old\n</think>\n\nIn May.', 'In May.'],
  ['<thin> beans', '<thin> beans'],
  ['Say <think>beans</think>', 'Say <think>beans</think>'],
  ['<rag_chunk index="1"> In May.</note_snippet> [/note_snippet]', ' In May. '],
  ['<note> a [ <', '<note> a [ <'],
])('of the answer %j the user gets %j', async (content, shown) => {
  save('Beans.md', 'Sow beans in May')
  mock.onMessage(/beans/, { content }, { chunkSize: 3 })
  expect(await ask('When are beans sown?')).toMatchObject({ answer: shown })
  expect(chunks.map((chunk) => (chunk as { deltaText?: string }).deltaText ?? '').join('')).toBe(shown)
})

test('with services connected, an answer from notes still comes with those that it cites, and chosen notes are asked alone', async () => {
  given.tools.listConnected = async () => [
    { name: 'slack.list_mentions', description: '', inputSchema: { type: 'object', properties: {} } },
  ]
  const notePaths = ['One', 'Two', 'Three'].map((name) => save(`${name}.md`, 'beans'))
  mock.onMessage(/beans/, { content: 'In May [S3].' })
  const { answer, sources } = await ask('When are beans sown?')
  expect([answer, sources.map(({ sourceId }) => sourceId)]).toEqual(['In May [S3].', ['S3']])
  expect(sent()).toContain('slack.list_mentions')
  mock.clearRequests()
  expect(await ask('When are beans sown?', { mode: 'notes', notePaths })).toMatchObject({ answer })
  expect(sent()).not.toContain('slack')
})

test('a question about the calendar is answered from it first', async () => {
  for (const name of ['One', 'Two', 'Three']) save(`${name}.md`, 'meeting')
  const source = { title: 'Google Calendar', path: '', snippet: '', connector: 'calendar' }
  given.readCalendar = async () => ({ block: 'Lunch with Ann at noon', source })
  registerAskBrainIpc(given)
  mock.onMessage(/Which meeting/, { content: 'Lunch.' })
  mock.onMessage(/What of the meeting/, { content: 'Beans [S3].' })
  const idsFor = async (question: string) =>
    (await ask(question)).sources.map(({ sourceId, title }) => sourceId ?? title)
  expect(await idsFor('Which meeting is next?')).toEqual(['Google Calendar', 'S1', 'S2'])
  expect(await idsFor('What of the meeting?')).toEqual(['Google Calendar', 'S3'])
  expect(sent()).toContain('Lunch with Ann')
})

test('who cannot answer says why', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const nothingFound = await ask('beans?')
  expect(nothingFound.error).toContain("I couldn't find any relevant notes")

  save('Beans.md', 'beans')
  mock.onMessage(/beans/, { content: ' ' })
  const failed = await ask('beans?')
  expect(failed.error).toBe('Sorry, I encountered an error while processing your question. Please try again.')
  expect(chunks.at(-1)).toEqual({ error: failed.error, requestId: 'id' })
  expect(index.getAIQuotaUsed('ask_brain')).toBe(0)

  const refused = { answer: '', sources: failed.sources, needsSetup: true }
  mock.reset()
  mock.onMessage(/beans/, { error: { message: 'No such model' }, status: 404 })
  expect(await ask('beans?')).toEqual({ ...refused, error: 'Ollama request failed (404)' })
  config = { ...config, ollamaUrl: 'http://127.0.0.1:1' }
  expect(await ask('beans?')).toEqual({ ...refused, error: 'Ollama could not be reached' })

  mock.clearRequests()
  config = { ...config, model: '' }
  expect(await ask('beans?')).toMatchObject({ blocked_reason: 'no_ollama_model', provider: 'ollama', sources: [] })
  config = { ...config, provider: 'openai' }
  expect(await ask('beans?')).toMatchObject({ blocked_reason: 'no_api_key' })
  config = { ...config, useManagedAI: true }
  expect(await ask('beans?')).toMatchObject({ error: expect.stringContaining('Managed AI is not set up') })
  vi.stubEnv('MANAGED_AI_BASE_URL', mock.url)
  expect(await ask('beans?')).toMatchObject({ blocked_reason: 'no_session', provider: 'managed' })
  expect(mock.getRequests()).toEqual([])

  vi.stubEnv('YORV_OPENAI_BASE_URL', `${mock.url}/v1`)
  config = { ...config, useManagedAI: false, apiKey: 'secret', model: 'gpt-4o' }
  expect(await ask('beans?')).toEqual({ ...refused, error: expect.stringContaining('the model "gpt-4o"') })
})

test('a part of an answer is kept, with why there is no more of it', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  save('Beans.md', 'beans')
  mock.onMessage(/beans/, { content: 'In May, or later [S1].' }, { chunkSize: 6, latency: 20, truncateAfterChunks: 3 })
  const cut = 'the connection was lost.'
  const answer = {
    answer: expect.stringMatching(/^In May/),
    sources: [expect.objectContaining({ title: 'Beans' })],
    cut,
  }
  expect(await ask('When are beans sown?')).toEqual(answer)
  expect(chunks.at(-1)).toEqual({ done: true, cut, requestId: 'id' })

  mock.reset()
  mock.onMessage(/beans/, { content: 'In May. '.repeat(100) }, { chunkSize: 8, latency: 50 })
  const asked = ask('When are beans sown?')
  await expect.poll(() => chunks.at(-1)).toHaveProperty('deltaText')
  leaving.abort(new CutAnswerError('ended'))
  expect(await asked).toMatchObject({ answer: expect.stringMatching(/^In May/), cut: 'another question was asked.' })
})

test('a question that goes on with the one before finds its notes, too', async () => {
  const [plumber, tell] = [
    save('Plumber.md', 'the plumber takes 80 an hour'),
    save('ftell.md', 'tell me more about files'),
  ]
  mock.onMessage(/./, { content: 'So.' })
  const { answer, sources } = await ask('What does the plumber take?')
  const history: AskBrainTurn[] = [
    { role: 'user', content: 'What does the plumber take?' },
    { role: 'assistant', content: answer, notePaths: sources.map(({ path }) => path) },
  ]
  const found = (await ask('Can you tell me more about that?', null, history)).sources
  expect(found.map(({ path }) => path)).toEqual([plumber, tell])
  const alone = await ask('What does the note called ftell say?', null, history)
  expect(alone.sources.map(({ path }) => path)).toEqual([tell])
})

test('a local model gets few notes and the latest turns, unless the user has set how many', async () => {
  const notePaths = Array.from({ length: 8 }, (_, at) => save(`${at}.md`, `beans ${at} ${'and so on\n'.repeat(600)}`))
  mock.onMessage(/./, { content: 'So.' })
  const count = async (...question: Parameters<typeof ask>) => {
    mock.clearRequests()
    await ask(...question)
    return sent().split('<rag_chunk').length - 1
  }
  expect(await count('beans?')).toBe(3)
  expect(await count('beans?', { mode: 'notes', notePaths })).toBe(8)
  // The open note comes first, because the question is about it.
  const [, open, linked] = sent().split('<rag_chunk')
  expect(open!.length).toBeGreaterThan(3 * linked!.length)
  const history: AskBrainTurn[] = [
    { role: 'user', content: `first ${'word '.repeat(900)}` },
    { role: 'assistant', content: 'So.' },
    { role: 'user', content: 'second' },
    { role: 'assistant', content: 'So.' },
  ]
  await count('beans?', null, history)
  expect(sent()).toContain('second')
  expect(sent()).not.toContain('first')
  mostNotes = 5
  expect(await count('beans?')).toBe(5)
})

test('a local model gets the pieces that fit best, also from the middle of a long note', async () => {
  const store = openVectorStore(index.getDb())
  const filler = 'and so on '.repeat(60)
  const paths = ['Garden', 'Kitchen', 'Cellar'].map((name) => save(`${name}.md`, `beans ${filler.repeat(20)}`))
  const texts = Array.from({ length: 20 }, (_, at) => (at === 12 ? 'Sow the beans in May.' : filler))
  for (const path of paths)
    store.storeNoteEmbeddings(
      path,
      texts.map((chunkText, chunkIndex) => ({
        chunkIndex,
        chunkText,
        heading: null,
        charOffset: 0,
        embeddingHash: '',
      })),
      texts.map(() => new Float32Array(384).fill(0.05)),
    )
  mock.onMessage(/./, { content: 'So.' })
  await ask('beans?')
  expect(sent().match(/Sow the beans in May/g)).toHaveLength(3)
  mock.clearRequests()
  store.setChunksOutdated(paths[0]!)
  await ask('beans?')
  expect(sent()).not.toContain('Sow the beans in May')
})

test('a service that is down is left alone for half a minute', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.stubEnv('YORV_OPENAI_BASE_URL', `${mock.url}/v1`)
  config = { ...config, provider: 'openai', apiKey: 'secret', model: DEFAULT_MODELS.openai }
  save('Beans.md', 'beans')
  mock.onMessage(/beans/, { error: { message: 'Down' }, status: 503 })
  for (let time = 0; time < 5; time++) await ask('beans?')
  mock.reset()
  mock.onMessage(/beans/, { content: 'Back.' })
  expect(await ask('beans?')).toHaveProperty('error')
  expect(mock.getRequests()).toEqual([])
  const now = Date.now()
  vi.spyOn(Date, 'now').mockReturnValue(now + 30_000)
  expect(await ask('beans?')).toMatchObject({ answer: 'Back.' })
})

test('of a long chat the latest turns go along, from a question on', () => {
  const chat = Array.from({ length: 10 }, (_, at): AskBrainTurn => ({
    role: at % 2 ? 'assistant' : 'user',
    content: `${at}`.repeat(4000),
  }))
  expect(trimChatHistory(chat)).toEqual(chat.slice(2))
  expect(trimChatHistory(chat.slice(1))).toEqual(chat.slice(4))
  expect(trimChatHistory(chat.slice(3))).toEqual(chat.slice(3))
})

test.each([
  ['[s2], [S2] and [S1], not [S9]', ['S2', 'S1']],
  ['[S3, S1; S17]', ['S3', 'S1']],
  ['As Tulips says', ['S3']],
  ['Nobody knows', ['S1', 'S2', 'S3']],
])('the sources of "%s" are %j', (answer, expected) => {
  const notes = ['Beans', 'Peas', 'Tulips', 'Ox'].map((title) => ({ title, path: `/v/${title}.md`, snippet: '' }))
  expect(selectCitedSources(answer, notes).map(({ sourceId }) => sourceId)).toEqual(expected)
})
