import { expect, test } from 'vitest'
import { namedNoteResolver, questionNamesTitle } from './named-notes.ts'
import { buildNoteExcerpt, excerptAroundSnippet } from './note-excerpt.ts'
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

test('an excerpt holds the pieces with the most words of the question, or the place of the hit', () => {
  const chunks = ['a'.repeat(1900), `${'b'.repeat(1900)} tulips`, `${'c'.repeat(1900)} tulips spring`]
  const content = chunks.join('\n\n')
  expect(buildNoteExcerpt(content, '', chunks, ['tulips', 'spring'])).toBe(`${chunks[2]}\n\n${chunks[1]}`)
  const edited = content.replace('spring', 'autumn')
  expect(buildNoteExcerpt(edited, '...b **tulips**...', chunks, ['tulips'])).toBe(edited.slice(3301, 7301))
  expect(excerptAroundSnippet(content, 'gone')).toBe(content.slice(0, 4000))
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
