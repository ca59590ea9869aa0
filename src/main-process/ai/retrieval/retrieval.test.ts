import { expect, test } from 'vitest'
import { namedNoteResolver, questionNamesTitle } from './named-notes.ts'
import { buildNoteExcerpt } from './note-excerpt.ts'
import { normalizeAskBrainScope } from './scope.ts'

test.each<[question: string, title: string, isNamed: boolean]>([
  ['summarize my weekly team sync', 'Weekly Team Sync', true],
  ['what of the quarterly plan reviews?', 'Quarterly Plan Review', false],
  ['when is the next sync', 'Sync', false],
  ['what does the note called sync say', 'Sync', true],
  ['what does [[Sync]] say', 'Sync', true],
  ["what's in 'Sync.md'?", 'Sync', true],
  ['what does “q3 plan draft” say', 'Q3 Plan – draft.md', true],
  ['résume la Réunion du lundi', 'Réunion du lundi', true],
  ['anything', '?!', false],
])('"%s" names the note "%s": %s', (question, title, isNamed) => {
  expect(questionNamesTitle(question, title)).toBe(isNamed)
})

test('of named notes, those whose title is only a part of another drop out', () => {
  const notes = ['Weekly Team Sync', 'Other', 'Weekly Team Sync Notes', 'weekly team sync notes'].map((title) => ({
    title,
  }))
  const resolve = (question: string) => namedNoteResolver.resolve(question, notes)
  expect(resolve('summarize weekly team sync notes')).toEqual({ matched: true, results: notes.slice(2) })
  expect(resolve('and now?')).toEqual({ matched: false, results: notes })
})

const filler = (count: number) => `${'Nothing of interest is said here. '.repeat(20)}\n\n`.repeat(count)
const LONG_NOTE = [
  `# House\n\n${filler(9)}`,
  `## Plumber\n\n${filler(1)}He comes on Friday.\n\n${filler(9)}`,
  `## Cellar\n\nThe **safe** ... behind\nthe _shelf_ opens with 4711.\n\n${filler(9)}`,
].join('')

test.each([
  [
    'a question finds its passage, and the heading above it',
    'When will the plumber be here?',
    '',
    'on Friday',
    '## Plumber',
  ],
  ['accents and case do not matter', 'What of the SÁFE?', '', 'opens with 4711', '## Cellar'],
  [
    'a hit is found among marks and line ends',
    'Hm?',
    '...the **safe** ... behind the _**shelf**_...',
    '4711',
    '## Cellar',
  ],
  ['a question about everything gets the beginning', 'What is this?', '', '# House', 'of interest'],
])('of a long note, %s', (_name, question, snippet, ...expected) => {
  const excerpt = buildNoteExcerpt(LONG_NOTE, snippet, question)
  for (const text of expected) expect(excerpt).toContain(text)
  expect(excerpt.length).toBeLessThanOrEqual(4000)
})

test('a short note is read whole, and lines without an end are cut', () => {
  expect(buildNoteExcerpt('a'.repeat(4000), 'b', 'c')).toBe('a'.repeat(4000))
  const line = `${'word '.repeat(2000)}needle ${'x'.repeat(5000)}`
  expect(buildNoteExcerpt(line, '', 'needle?', 1500)).toContain('needle')
  expect(buildNoteExcerpt('x'.repeat(5000), '', 'Hm?', 100)).toBe('x'.repeat(100))
})

test.each([
  ['/v/a', { mode: 'folder', folderScope: '/v/a', notePaths: null }],
  [
    { mode: 'folder', folderPath: '/v/a' },
    { mode: 'folder', folderScope: '/v/a', notePaths: null },
  ],
  [
    { mode: 'notes', notePaths: ['a.md', '', 'a.md', 3, 'b.md'] },
    { mode: 'notes', folderScope: null, notePaths: ['a.md', 'b.md'] },
  ],
  [
    { mode: 'folder', folderPath: '' },
    { mode: 'global', folderScope: null, notePaths: null },
  ],
  [null, { mode: 'global', folderScope: null, notePaths: null }],
])('the scope %j is understood', (scope, expected) => {
  expect(normalizeAskBrainScope(scope)).toEqual(expected)
})
