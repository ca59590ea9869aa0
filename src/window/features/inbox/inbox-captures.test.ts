import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFakeBridge } from '#core/testing/fake-bridge.ts'
import { createRuntimeDatabase } from '#core/runtime/index.ts'
import { openIndexDatabase, type IndexDatabase } from '#main/database/index.ts'
import type { UrlMetadata } from '#shared/channels/assistant.ts'
import { createCopiedText } from '#main/shell/copied-text.ts'
import { fakeDesktop } from '#desktop/fake/index.ts'
import { createAmbientCapture, type Inbox } from './ambient-capture.ts'
import { AMBIENT_CAPTURE_DEFAULTS, readAmbientCaptureSettings } from './capture-settings.ts'
import { classifyCapture } from './classify-capture.ts'
import { INBOX_CAPTURE_CHANGED_EVENT } from '#core/runtime/index.ts'
import { storeInboxCapture } from './inbox-capture-store.ts'
import { captureUrl, detectUrl } from './url-capture.ts'

let index: IndexDatabase

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 1), toFake: ['Date'] })
  vi.spyOn(console, 'log').mockImplementation(() => {})
  index = openIndexDatabase(':memory:')
})
afterEach(() => {
  index.getDb().close()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const silentPage: UrlMetadata = {
  title: null,
  description: null,
  domain: null,
  imageUrl: null,
  faviconUrl: null,
  mediaProvider: null,
  mediaId: null,
  mediaType: null,
}
const random = 'aB3xK9mQ2pL7vR4t'
const classify = (text: string, switches = {}) =>
  classifyCapture(text, 'clipboard', { ...AMBIENT_CAPTURE_DEFAULTS, ...switches, settings: AMBIENT_CAPTURE_DEFAULTS })

test.each(['```\n', '```\n\r', 'a{\n', 'SECRET', 'eyJeeeeeee-', '\n', ' a'])(
  'a text of nothing but %j is classified at once',
  { timeout: 10_000 },
  (piece) => expect(() => classify(piece.repeat(16_000 / piece.length))).not.toThrow(),
)

test('what is captured again keeps its row, is counted and comes back from the background', async () => {
  const { bridge } = createFakeBridge({ vaultPath: '/v', notes: {}, index })
  const page = Object.assign(new EventTarget(), { appBridge: bridge })
  vi.stubGlobal('window', page)
  const told: string[] = []
  page.addEventListener(INBOX_CAPTURE_CHANGED_EVENT, () => told.push('here'))
  bridge.broadcastInboxCapturesChanged = async () => void told.push('elsewhere')
  const db = createRuntimeDatabase()
  const columns = 'id, canonical_id, title, source_url, state, capture_count, captured_at, last_seen_at'
  const rows = () => db.query(`SELECT ${columns} FROM inbox_captures ORDER BY rowid`)
  const store = async (url: string) => storeInboxCapture(await captureUrl(url, 'clipboard', async () => silentPage), db)

  await store('https://Example.com/my-page.html?utm_source=mail#top')
  await storeInboxCapture(classify('Call the harbour about the new sail')!, db)
  const [link, text] = await rows()
  expect(link).toEqual({
    id: expect.stringMatching(/^capture_/),
    canonical_id: 'https://example.com/my-page.html',
    title: 'my page - example.com',
    source_url: 'https://example.com/my-page.html',
    state: 'active',
    capture_count: 1,
    captured_at: '2026-01-01T00:00:00.000Z',
    last_seen_at: '2026-01-01T00:00:00.000Z',
  })
  expect(text).toMatchObject({ title: 'Call the harbour about the new sail', source_url: null })

  await db.run("UPDATE inbox_captures SET state = 'background'")
  vi.setSystemTime(Date.UTC(2026, 0, 2))
  await store('https://example.com/my-page.html')
  expect(await rows()).toEqual([
    { ...link, capture_count: 2, last_seen_at: '2026-01-02T00:00:00.000Z' },
    { ...text, state: 'background' },
  ])
  expect(told).toEqual(['here', 'elsewhere', 'here', 'elsewhere', 'here', 'elsewhere'])
})

test.each([
  ['https://youtu.be/abc?t=3', 'https://www.youtube.com/watch?v=abc'],
  [' HTTP://Example.com:80/a?b=2&a=1&fbclid=x ', 'http://example.com/a?a=1&b=2'],
  ['https://example.com/a is worth reading', undefined],
  ['example.com', undefined],
])('the link in %j is %j', (text, expected) => {
  expect(detectUrl(text)?.canonicalId).toBe(expected)
})

test.each([
  ['Papers/my_big-plan.PDF', 'file:///Papers/my_big-plan.PDF', 'my big plan'],
  ['![[Images/A boat at sea.png|300]]', 'Images/A boat at sea.png', 'A boat at sea.png'],
  ['See ![[Images/boat.png|300]]', 'text:ab5b58ac', 'See ![[Images/boat.png|300]]'],
  ['The figures are in report.pdf', 'text:6a153ba8', 'The figures are in report.pdf'],
  ['/home/ann/Our figures of May.pdf', 'file:///home/ann/Our%20figures%20of%20May.pdf', 'Our figures of May'],
  ['.\\Images\\boat.png', 'Images/boat.png', 'boat.png'],
  ['\n- [ ] Call the harbour today\r\n\n', 'text:a90d99b3', 'Call the harbour today'],
  ['def greet\n  puts "hello there"\nend', 'code:', 'Ruby code snippet'],
  ['const total = price * count;', 'code:', 'SQL code snippet'],
  ['Try this one:\n```ts\nlet a = 1\n```\nor not', 'code:', 'TypeScript code snippet'],
])('%j is captured as %s', (text, id, title) => {
  const capture = classify(text)
  expect(capture?.title).toBe(title)
  expect(capture?.canonicalId.replace(/^(code:)[0-9a-f]{8}$/, '$1')).toBe(id)
})

test.each([
  ['A class holds its data; where it lives (on the heap or not) is up to you.', 'text'],
  ['You can select from these [three] options, and import the result.', 'text'],
  ['const total = sum(prices)', 'code'],
])('%j is captured as %s', (text, kind) => expect(classify(text)?.object.kind).toBe(kind))

test.each([
  ['a short text', 'milk and bread'],
  ['a code by itself', '12345678'],
  ['a single word', 'correcthorsebatterystaplecorrect'],
  ['a long text', 'word '.repeat(4000)],
  ['a password', 'for the harbour office\npassword: hunter2hunter2'],
  ['a password in JSON', '{ "user": "ann", "password": "hunter2hunter2" }'],
  ['a token for a request', `Authorization: Bearer ${'ab12'.repeat(8)}`],
  ['a key file', '-----BEGIN OPENSSH PRIVATE KEY-----\nb3BlbnNzaC1rZXktdjEA\n'],
  ['a password before the name of a file', 'password: hunter2hunter2\nsee plan.pdf'],
  ['a token that ends like an image', 'API_TOKEN=hunter2hunter2.png'],
  ['a key for a model', `sk-ant-api03-${random}-${random}`],
  ['a key in a sentence', `The new one is sk-proj-${random}_${random}, keep it safe.`],
  ['a key for code', `use github_pat_11${random} from now on`],
  ['a key for payments', `please try sk_live_${random} instead`],
  ['a signed token', `eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0In0.${random}`],
  ['a long key of unknown make', random.repeat(4)],
  ['a named secret', `aws_secret_access_key = ${random}\nregion = north`],
  ['an address with a password', 'url: postgres://ann:hunter2@db.example/boats'],
  ['the words of a wallet', 'abandon ability able about above absent absorb abstract absurd abuse access accident'],
  ['a link with a password', 'https://ann:secret@192.168.7.7/x.pdf'],
  ['a link with a name', 'https://ann@example.com/boat.png'],
  ['a link with a key', `https://example.com/plan.pdf?api%5Fkey=abc`],
  ['a link that signs in', `https://example.com/#access_token=${random}`],
  ['an address that posts to a channel', `https://hooks.slack.com/services/T0/B0/${random}`],
  ['another one, among words', `Post to https://discord.com/api/webhooks/123/${random} when the boat is back`],
  ['a password in German', 'Ihr Passwort: Sommer-24-am-See'],
  ['a password in French', 'Mot de passe : tournesol24'],
  ['a password in a sentence', 'Hello Ann, your password is sunflower24, please change it.'],
  ['a password of a database', 'DB_HOST=boats\nDB_PASS=sunflower24'],
  ['an unknown key among words', `Use ${random} for the door`],
  ['a card', 'Card: 4242 4242 4242 4242, valid until 12/29'],
  ['a card in a long text', `${'We have booked the boat. '.repeat(9)}Card: 4242 4242 4242 4242`],
  ['an account', 'DE89 3704 0044 0532 0130 00'],
  ['a code by message', 'Your verification code is 391827'],
  ['a code in two halves', '391 827 is your login code. Tell it to nobody.'],
  ['a code to sign in', 'Use 391827 to sign in to your account'],
  ['a code in German', 'Ihr Bestätigungscode lautet 391827.'],
  ['a code in French', 'Votre code de vérification est 391827'],
  ['a code in Arabic', 'رمز التحقق الخاص بك هو 391827'],
  ['a code of a card', 'The PIN of the new card is 4821'],
  ['a password beside its user', 'user: anna\npass: Sommer2024!'],
  ['a password below an address', 'anna@example.com\nSommer2024!'],
  ['codes for the day on which the phone is lost', '1. 4f7k-22xq\n2. 9d3m-71ab\n3. k2kk-8w1z'],
  ['a link with a token', 'https://example.com/reset?token=abc'],
  ['a signed link', 'https://files.example.com/plan.pdf?X-Amz-Date=1&X-Amz-Signature=abc'],
  ['a large image', `data:image/png;base64,${'A'.repeat(20_000)}`],
])('%s is left alone', (_name, text) => {
  expect([classify(text), detectUrl(text)]).toEqual([null, null])
})

test.each([
  'The secret of good bread is time: let it rest.',
  'Write down the password policy, then ask Ann about tokens.',
  `Mended in commit ${'3f2a9c1b'.repeat(5)}, see there.`,
  'git clone ssh://git@example.com/ann/boats.git && cd boats',
  'Ask ann@example.com: is http://localhost:3000/@ann still there?',
  'task-risk-management-for-beginners is the sk-learn-like name of it',
  '昨日は港まで歩いて、新しい帆について話しました。'.repeat(5),
  'The password is required, and the pass = the way over the mountain.',
  'ISBN 978-3-16-148410-0, order 2024-0001-4711, phone +49 30 1234 5678 9012',
  'covid-2020 boats-2021 spring-2022 harbour-2023 winter-2024 summer-2025 autumn-2026 sail-2027',
  'const STORAGE_KEY = "boats.settings"',
  'The area code is 030 12345, the postcode 10117, and error code 100234 means a full disk.',
  'Brenner Pass: 1370m, open all the year for boats on wheels',
  'The access code lies under the mat, from 12.05.2024 to 13.05.2024.',
  'AB12 BOAT SAIL WIND WAVE: a puzzle for the harbour',
  `https://example.com/invitations/${random}`,
  'https://example.com/articles/my-secret-garden?page=2',
])('%j is still captured', (text) => {
  expect(detectUrl(text) ?? classify(text)).not.toBe(null)
})

test('what is switched off is not captured', () => {
  const code = 'const total = price * count;'
  expect(classify(code, { code: false })?.object.kind).toBe('text')
  expect(classify(code, { code: false, text: false })).toBe(null)
  expect(classify('Images/boat.png', { image: false })).toBe(null)
})

test('settings hold over what is stored, and damaged values over nothing', () => {
  const read = (stored: string) =>
    readAmbientCaptureSettings({ 'inbox.ambientCapture.url': false }, () => ({ getItem: () => stored }))
  const expected = { ...AMBIENT_CAPTURE_DEFAULTS, url: false }
  const stored = '{"url":true,"code":false,"text":"no","minTextChars":5,"maxTextChars":-1}'
  expect(read(stored)).toEqual({ ...expected, code: false, minTextChars: 5 })
  for (const damaged of ['', '{', 'null', '[]']) expect(read(damaged)).toEqual(expected)
})

test('what is copied is filed once, until something else was copied', async () => {
  const all = AMBIENT_CAPTURE_DEFAULTS
  let settings = all
  const stored: string[] = []
  const capture = (text: string) => ({ canonicalId: text.toLowerCase(), sourceUrl: text })
  const inbox: Inbox = {
    readAmbientCaptureSettings: () => settings,
    detectUrl: (text) => (text.startsWith('http') ? capture(text) : null),
    captureUrl: async (url) => capture(url),
    classifyCapture: (text, _source, wanted) => (wanted.text ? capture(text) : null),
    storeInboxCapture: async ({ canonicalId }) => stored.push(canonicalId),
  }
  const { clipboard, has } = fakeDesktop()
  await clipboard.writeText('from before the start')
  const copiedText = createCopiedText(clipboard)
  const openWindow = () =>
    createAmbientCapture({
      copied: { read: copiedText.readNew, settle: copiedText.settle },
      inbox,
      getSettings: () => ({}) as never,
    })
  const { capture: pass, ignore } = openWindow()
  await pass(() => true)
  const copy = async (text: string, isWanted = true) => {
    await clipboard.writeText(text)
    await pass(() => isWanted)
  }
  for (const text of ['http://a', 'HTTP://a'.toLowerCase(), ' ', 'words', 'http://a']) await copy(text)
  expect(stored).toEqual(['http://a', 'words', 'http://a'])
  settings = { ...all, url: false }
  await copy('http://b')
  await copy('late', false)
  expect(stored).toHaveLength(3)
  await copy('late')
  expect(stored.at(-1)).toBe('late')
  ignore('copied from the inbox')
  await copy('copied from the inbox')
  expect(stored.at(-1)).toBe('late')

  has.secretInClipboard = true
  await copy('of a password manager')
  has.secretInClipboard = false
  copiedText.keepPrivate('- the words\n- of a protected note')
  for (const text of ['something else', 'the words\r\nof a protected note']) await copy(text)
  await openWindow().capture(() => true)
  await copy('late')
  await openWindow().capture(() => true)
  expect(stored.slice(4)).toEqual(['something else', 'late'])
})
