import { expect, test } from 'vitest'
import { chunkNote } from './chunk-note.ts'

const words = (length: number) => 'word '.repeat(length).slice(0, length - 1) + '.'
const shapeOf = (text: string) =>
  chunkNote(text).map(({ chunkText, heading, charOffset }) => [chunkText.length, heading, charOffset])

test('notes are cut at headings and between paragraphs', () => {
  expect(shapeOf('---\ntitle: a\n---\n\nshort')).toEqual([[5, null, 0]])
  expect(shapeOf(words(1600))).toEqual([[1600, null, 0]])
  expect(shapeOf(words(1601))).toEqual([[1601, null, 0]])
  expect(chunkNote('---\ntitle: a\n---\n')).toEqual([])

  const sections = `${words(80)}\n# One\n## Two\n${words(1000)}\n### Three\n${words(900)}\n\n${words(900)}`
  expect(shapeOf(sections)).toEqual([
    [6 + 2 + 1000, '## Two', 93],
    [9 + 2 + 900, '### Three', 1104],
    [200 + 2 + 900, '### Three', 1104],
  ])
})
