import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LANGUAGES, type TextTable } from '#shared/language'
import { setUiLanguage, startTranslations, translate, translationService } from './translation-service.ts'

const root = { dir: '', lang: '' }
const storage = new Map<string, string>()

beforeEach(() => {
  storage.clear()
  vi.stubGlobal('document', { documentElement: root })
  vi.stubGlobal('navigator', { language: 'fr-CA' })
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
    removeItem: (key: string) => storage.delete(key),
  })
})
afterEach(() => vi.unstubAllGlobals())

test('a window starts in the chosen language, else in that of the system', async () => {
  expect(await startTranslations()).toBe('fr')
  expect(translate('sidebar:bookmarks')).toBe('Signets')
  expect(translate('sidebar:noBookmarks')).toBe('No bookmarks yet')

  expect(await setUiLanguage('ar')).toBe('ar')
  expect([root, [...storage]]).toEqual([{ dir: 'rtl', lang: 'ar' }, [['yorv-language', 'ar']]])
  expect(translate('settings:unsavedChanges', { count: 5 })).toBe('التغييرات غير المحفوظة: 5')
  expect(await startTranslations()).toBe('ar')

  vi.stubGlobal('navigator', { language: 'de-DE' })
  expect(await setUiLanguage('auto')).toBe('en')
  expect([root, [...storage]]).toEqual([{ dir: 'ltr', lang: 'en' }, []])
})

test('the last of two choices wins, whichever loads first', async () => {
  await Promise.all([setUiLanguage('es'), setUiLanguage('en')])
  expect(translationService.language).toBe('en')
})

test.each([
  ['common:daysAgo', { count: 5 }, '5d ago'],
  ['settings:settingTitles.editor.fontSize', {}, 'Font Size'],
  ['settings:subcategories.Note Footer', {}, 'Note Footer'],
  ['settings:themeLocked.terminal', { defaultValue: 'Terminal uses dark mode' }, 'Terminal uses dark mode'],
  ['missing.key', {}, 'missing.key'],
])('%s with %o', async (key, options, text) => {
  await setUiLanguage('en')
  expect(translate(key, options)).toBe(text)
})

test('all languages have the same texts with the same placeholders', async () => {
  const flat = (table: TextTable, path = ''): [string, string][] =>
    Object.entries(table).flatMap(([key, text]) =>
      typeof text === 'string' ? [[`${path}${key}`, text] as [string, string]] : flat(text, `${path}${key}/`),
    )
  const tables = new Map<string, Map<string, string>>()
  for (const language of LANGUAGES) {
    const { texts } = (await import(`./tables/${language}/index.ts`)) as { texts: TextTable }
    tables.set(language, new Map(flat(texts)))
  }
  const english = tables.get('en')!
  const french = [...tables.get('fr')!.keys()]
  // Settings that no other language describes show the registry's texts.
  const fromRegistry = /^settings\/(setting|categories|subcategories)/
  expect([...english.keys()].filter((key) => !french.includes(key) && !fromRegistry.test(key))).toEqual([
    'sidebar/noBookmarks',
    'sidebar/noBookmarksHint',
    'sidebar/idle',
    'sidebar/idle_short',
    'main/contextMenu/noSuggestions',
    'main/contextMenu/addToDictionary',
  ])
  const marks = (text = '') => String(text.match(/\{\{\w+\}\}|<\/?1>/g)?.sort())
  for (const language of ['fr', 'es', 'ar']) {
    const table = tables.get(language)!
    expect([...table.keys()]).toEqual(french)
    // Arabic writes the one out as a word.
    const counted = language === 'ar' ? [...table].filter(([key]) => !key.endsWith('_one')) : [...table]
    expect(counted.filter(([key, text]) => !english.has(key) || marks(text) !== marks(english.get(key)))).toEqual([])
  }
})
