import { expect, test } from 'vitest'
import type { DailyNoteEntry } from '#core/daily-notes/index.ts'
import { daysWith } from './days-with.ts'

const entry = (path: string, preview = '') => ({ path, dateLabel: 'Friday', preview }) as DailyNoteEntry
const hit = (path: string, isTogether: boolean) => ({ path, title: '', snippet: '**x**', rank: 0, isTogether })

test.each([
  ['to Berlin', 'near, preview, far'],
  // The index marks only some of the notes with a single word.
  ['Berlin', 'far, near, preview'],
])('a search for "%s" shows %s', (search, shown) => {
  const entries = [entry('far'), entry('near'), entry('none'), entry('preview', 'Went to berlin')]
  const found = [hit('near', true), hit('far', false)]
  expect(
    daysWith(search, entries, found)
      .map(({ path }) => path)
      .join(', '),
  ).toBe(shown)
})
