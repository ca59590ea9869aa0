import { CompletionContext } from '@codemirror/autocomplete'
import { EditorState, type TransactionSpec } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { settingsStore } from '#core/settings/index.ts'
import { recordSlashCommandUse, slashCommandScores } from './frecency.ts'
import { SLASH_CATEGORY_ORDER, type SlashCommand } from './slash-command.ts'
import { SlashCommandRegistry } from './slash-command-registry.ts'
import { slashCommandRegistry, slashCommandSource } from './index.ts'

// The window's modules read the platform when they are loaded.
vi.hoisted(() => vi.stubGlobal('navigator', { platform: 'Linux' }))

/** Runs the command that ends at "|". Returns the text with "|" at the cursor, or "‹" and "›" around a selection. */
function run(id: string, marked: string, selectedText = ''): string {
  const pos = marked.indexOf('|')
  let state = EditorState.create({ doc: marked.replace('|', ''), selection: { anchor: pos } })
  const view = {
    get state() {
      return state
    },
    dispatch: (...specs: TransactionSpec[]) => void (state = state.update(...specs).state),
  } as EditorView
  const from = marked.lastIndexOf('/', pos)
  const context = { view, from, pos, selectedText, notePath: null, vaultPath: null }
  expect(slashCommandRegistry.get(id)!.execute(context)).toBe(true)
  const { from: start, to: end } = state.selection.main
  const [before, selected, after] = [state.sliceDoc(0, start), state.sliceDoc(start, end), state.sliceDoc(end)]
  return selected ? `${before}‹${selected}›${after}` : `${before}|${after}`
}

test.each([
  ['heading-3', 'a\n# Title /h3|\nb', 'a\n### Title |\nb'],
  ['heading-1', '\t/h1|', '# |'],
  ['heading-1', '#tag /h1|', '# #tag |'],
  ['heading-2', '- a\n- /h2|', '- a\n## |'],
  ['heading-2', '> a\n> /h2|', '> a\n> ## |'],
  ['heading-2', '2. Method /h2|', '## 2. Method |'],
  ['bullet-list', '12. milk /bullet|', '- milk |'],
  ['blockquote', '> said /quote| he', '> said  he|'],
  ['done-item', '- [ ] milk /done|', '- [x] milk |'],
  ['todo-item', '[x] milk /todo|', '- [ ] milk |'],
  ['todo-item', '- a\n  - /todo|', '- a\n  - [ ] |'],
  ['todo-item', '*so* [x](y) /todo|', '- [ ] *so* [x](y) |'],
  ['code-js', '  /js|', '```javascript\n|\n```'],
  ['code-block', 'see /code|', 'see \n```\n|\n```'],
  ['code-block', 'see /code| it', 'see \n```\n|\n```\n\n it'],
  ['callout-tip', '/tip|it', '> [!TIP]\n> |\n\nit'],
  ['divider', 'a /div| b', 'a \n\n---\n\n| b'],
  ['divider', 'a /div|\nb', 'a \n\n---\n\n|\nb'],
  ['divider', '- a\n- /div|', '- a\n\n---\n\n|'],
  ['divider', 'a\n/div|', 'a\n\n---\n\n|'],
  ['callout-tip', '/tip|', '> [!TIP]\n> |'],
  ['bold', 'a /b|', 'a **‹bold text›**'],
  ['footnote', '/foot| and[^3]\n\n[^1]: x', '[^4] and[^3]\n\n[^1]: x\n\n[^4]: |'],
  ['url-link', '/url|', '[|]()'],
  ['embed', '/embed|', '![[|]]'],
])('%s at %j', (id, before, after) => expect(run(id, before)).toBe(after))

test.each([
  ['/', 0],
  ['a\n\t/h1', 3],
  ['a/h1', null],
  ['/insert-', null],
  ['/checkbox and', null],
  ['```\ncd /h1', null],
])('the menu after %j', async (doc, from) => {
  const source = slashCommandSource({ getNotePath: () => null, getVaultPath: () => null })
  const result = await source(new CompletionContext(EditorState.create({ doc }), doc.length, false))
  expect(result?.from ?? null).toBe(from)
})

test('what is selected gets the marks', () => {
  expect(run('highlight', '/h|', 'sun')).toBe('==‹sun›==')
  expect(run('url-link', '/url|', 'sun')).toBe('[sun](|)')
})

beforeEach(() => {
  vi.useFakeTimers()
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
})

test.each([
  ['date', '2024-03-01T23:30Z', '2024-03-02'],
  ['datetime', '2024-03-01T23:30Z', '2024-03-02 00:30'],
  ['now', '2024-03-01T23:30Z', '2024-03-01 23:30:00'],
  ['date-long', '2025-01-06T12:00Z', 'Monday, January 6, 2025'],
  ['yesterday', '2024-03-01T12:00Z', '2024-02-29'],
  ['week', '2021-01-01T12:00Z', 'W53'],
  ['week', '2021-01-04T12:00Z', 'W1'],
])('%s at %s', (id, now, text) => {
  vi.stubEnv('TZ', 'Europe/Berlin')
  vi.setSystemTime(now)
  expect(run(id, '/x|')).toBe(`${text}|`)
})

test('uses count less with every day, until they are forgotten', () => {
  const day = 86_400_000
  vi.setSystemTime(0)
  recordSlashCommandUse('date')
  vi.setSystemTime(10 * day)
  expect(slashCommandScores(['date', 'time'])).toEqual(
    new Map([
      ['date', 0.95 ** 10],
      ['time', 0],
    ]),
  )
  recordSlashCommandUse('date')
  expect(slashCommandScores(['date']).get('date')).toBeCloseTo(1.599, 3)
  vi.setSystemTime(70 * day)
  recordSlashCommandUse('time')
  expect(JSON.parse(localStorage.getItem('yorv-slash-command-frecency')!).commands).toEqual({
    time: { count: 1, lastUsed: 70 * day },
  })
})

test('a search finds triggers before titles and keywords', () => {
  const registry = new SlashCommandRegistry()
  const command = (id: string, more: Partial<SlashCommand>) => ({
    id,
    trigger: id,
    title: id,
    category: SLASH_CATEGORY_ORDER[0]!,
    icon: '',
    keywords: [],
    execute: () => true,
    ...more,
  })
  registry.registerAll([
    command('a', { keywords: ['note', 'notes'] }),
    command('b', { title: 'Note it' }),
    command('notebook', { isAvailable: ({ notePath }) => notePath !== null }),
    command('note', {}),
    command('c', { priority: 1 }),
    command('d', {}),
  ])
  const found = (notePath: string | null) =>
    registry.search('NOTE', { from: 0, pos: 5, selectedText: '', notePath, vaultPath: null }).map(({ id }) => id)
  expect(found('a.md')).toEqual(['note', 'notebook', 'a', 'b', 'c'])
  expect(found(null)).toEqual(['note', 'a', 'b', 'c'])
})

test.each([
  ['ai.ollama.model', 'llama3', false],
  ['ai.provider', 'ollama', true],
  ['ai.gemini.apiKey', '__STORED__', true],
  ['ai.openai.apiKey', '__STORED__', false],
  ['ai.useManagedAI', true, true],
] as const)('with %s "%s" alone, notes can be summarized: %s', (key, value, isOffered) => {
  settingsStore.getState().setSettingValue(key, value)
  const request = { from: 0, pos: 0, selectedText: '', notePath: '/v/a.md', vaultPath: '/v' }
  expect(slashCommandRegistry.search('summarize', request).some(({ id }) => id === 'ai-summarize')).toBe(isOffered)
  settingsStore.getState().reset()
})
