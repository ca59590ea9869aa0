import { expect, test } from 'vitest'
import { countWords } from '#shared/notes/index.ts'
import { deriveExtractedNoteTitle } from './extracted-note-title.ts'
import { extractOutlineHeadings } from './outline-headings.ts'

const words = (first: number) => `${'a'.repeat(first)} ${'b'.repeat(99 - first)}`

test.each([
  ['intro\n## **Plan** ##\nmore', 'Plan'],
  ['- [x] pay the rent\nrest', 'pay the rent'],
  ['  - indented', 'indented'],
  ['#tag first', '#tag first'],
  ['**Idea**: a `boat` of 2 * 3 m', 'Idea: a boat of 2 * 3 m'],
  ['1. one', 'one'],
  ['See [[Ideas]], [[a/b|her plan]] and [x](https://x.org)', 'See Ideas, her plan and x'],
  ['a | b [1]', 'a - b (1)'],
  ['...and then', 'and then'],
  [' \n\t\n', 'Extracted Note'],
  [words(45), 'a'.repeat(45)],
  [words(12), words(12).slice(0, 60)],
])('%j is named %j', (text, title) => {
  expect(deriveExtractedNoteTitle(text)).toBe(title)
})

test('the outline has the headings with their lines, and no comments in code or properties', () => {
  expect(
    extractOutlineHeadings('---\n# no\n---\n# A  \n```one``` line\n```\n## no\n```\n####### no\n#no\n### C'),
  ).toEqual([
    { level: 1, text: 'A', line: 4 },
    { level: 3, text: 'C', line: 11 },
  ])
})

test.each([
  ["- it's **1.8** s ❤️", 5],
  [' \n', 0],
  ['تُقلَّب الصفحات', 2],
  ['पुस्तकालय', 1],
])('%j has %i words', (text, count) => expect(countWords(text)).toBe(count))
